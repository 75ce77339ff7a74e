import { InstallPlace } from '../ui/install/InstallPlace';
import { AppShell } from '../ui/shell/AppShell';
import { WindowChrome } from '../ui/shell/WindowChrome';

/** The whole interface below the error boundary. */
export function App() {
  return (
    <div className="app-frame">
      <WindowChrome />
      <div className="app-frame-content">
        <AppShell />
      </div>
      <InstallPlace />
    </div>
  );
}
