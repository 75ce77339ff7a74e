import type { BareJid } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { geoIconById } from '../icons';
import { openGeo } from '../session';
import { useGeoLink } from '../state';

const MOST_SHOWN = 3;

/** Leads back to the map that the user shares with this chat. */
export function GeoMiniMapButton({ peer }: { peer: BareJid }) {
  const session = useGeoLink((link) => (link.session?.peer === peer ? link.session : null));
  const live = [...(session?.pins.values() ?? [])].filter(({ isSharing }) => isSharing);
  if (!session || !(session.isOpen || session.isSharing || live.length > 0)) return null;
  const icons = live.slice(0, MOST_SHOWN).map(({ icon }) => geoIconById(icon).emoji);
  return (
    <IconButton icon="globe" title="Связь GPS" onClick={() => openGeo(peer)}>
      {icons.join('')}
    </IconButton>
  );
}
