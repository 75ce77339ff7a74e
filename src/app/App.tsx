/** The whole interface below the error boundary. */
export function App() {
  return <main>Orvanta</main>;
}
