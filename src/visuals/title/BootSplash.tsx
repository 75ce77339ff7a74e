import { SpaceBackdrop } from '../backdrop/SpaceBackdrop';
import { LoginMatter } from '../particles/LoginMatter';
import './BootSplash.css';

/** Covers its container while the client starts. Its owner decides when it goes. */
export function BootSplash({ status }: { status?: string }) {
  return (
    <div className="boot-splash">
      <SpaceBackdrop density={1.15} />
      <LoginMatter centered />
      <div className="boot-title">ORVANTA</div>
      {status && (
        <div className="status" role="status">
          {status}
        </div>
      )}
    </div>
  );
}
