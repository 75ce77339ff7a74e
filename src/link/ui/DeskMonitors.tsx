import { Button } from '../../kit/Button';
import { useDeskState } from '../state';

/** The monitors of the computer that is seen, the shown one marked. */
export function DeskMonitors({ onChoose }: { onChoose: (id: string) => void }) {
  const monitors = useDeskState((desk) => desk.monitors);
  const watching = useDeskState((desk) => desk.watching);
  return monitors.map(({ id, name }) => (
    <Button
      key={id}
      icon="monitor"
      // Before there is anything to see, this is what everybody waits for.
      kind={watching ? 'plain' : 'primary'}
      aria-pressed={id === watching}
      onClick={() => onChoose(id)}
    >
      {name}
    </Button>
  ));
}
