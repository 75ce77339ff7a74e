import { LoginScreen } from '../session/login/LoginScreen';

/** The whole interface below the error boundary. */
export function App() {
  return <LoginScreen />;
}
