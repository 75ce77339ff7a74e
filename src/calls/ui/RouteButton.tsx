import { IconButton } from '../../kit/IconButton';
import { cycleCallRoute, useCallRouteButton } from '../audio/call-audio';

/** Where the call is heard, as long as there is a choice. */
export function RouteButton() {
  const button = useCallRouteButton();
  return button && <IconButton {...button} onClick={() => void cycleCallRoute()} />;
}
