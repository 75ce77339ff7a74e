import { withFields } from '../../common/record';
import { type DeskFile, useDeskState } from '../state';

/** More than anybody sends at once. */
const MOST_KEPT = 60;

/**
 * Lets the user see a file among those of the session. Gives back what changes that. `stop`: the user sends
 * it, and may change their mind.
 */
export function showFile(name: string, stop?: () => void) {
  const id = crypto.randomUUID();
  const file: DeskFile = { id, name, isOwn: stop !== undefined, percent: 0, note: '', stop };
  useDeskState.setState(({ files }) => ({ files: [...files, file].slice(-MOST_KEPT) }));

  return (change: Partial<Pick<DeskFile, 'percent' | 'note'>>): void => {
    const { files } = useDeskState.getState();
    const shown = files.find((one) => one.id === id);
    const changed = shown && withFields<DeskFile>(shown, change);
    if (!changed || changed === shown) return;
    useDeskState.setState({ files: files.map((one) => (one === shown ? changed : one)) });
  };
}
