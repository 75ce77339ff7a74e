import { useEffect } from 'react';
import { ownLinkKind } from '../desk-id';
import { announceLinkCard } from '../link';
import { revealLinkPin } from '../own-pin';
import { LinkPeople } from './LinkPeople';
import { NumberForm } from './NumberForm';
import { OwnDevice } from './OwnDevice';
import { SessionPlate } from './SessionPlate';
import { TunnelPlate } from './TunnelPlate';
import './LinkHub.css';

/** How others reach this device, and how the user reaches theirs. */
export function LinkHub() {
  useEffect(() => void introduce(), []);
  return (
    <div className="link-hub">
      <SessionPlate place="top" />
      <div className="link-plates">
        <div>
          <OwnDevice />
          {ownLinkKind() === 'windows' ? (
            <TunnelPlate />
          ) : (
            <p className="link-note">SSH и Tailscale включаются с компьютера.</p>
          )}
        </div>
        <div>
          <LinkPeople />
          <NumberForm />
          <SessionPlate place="end" />
        </div>
      </div>
    </div>
  );
}

/** A computer gets its first PIN here, and from then on people can come in by it. */
async function introduce(): Promise<void> {
  if (ownLinkKind() === 'windows') await revealLinkPin();
  await announceLinkCard();
}
