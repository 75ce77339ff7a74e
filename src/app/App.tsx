import { AppShell } from '../ui/shell/AppShell';

/** The whole interface below the error boundary. */
export function App() {
  return <AppShell />;
}
