/*
 * Shows the sources of one kind as a grid of toggle buttons, or a line of text when there are none
 * to show. The choice itself lives in the parent: a click reports an id through onChoose, and a
 * double click asks through onStart to begin at once.
 */
import type { DisplaySource } from '../../../common/bridge';
import { walkGrid } from '../../../kit/walk-grid';
import { Icon } from '../../../visuals/icons';

interface ScreenSourcesProps {
  /** Undefined until they are known; null where the system asks. */
  sources: DisplaySource[] | null | undefined;
  kind: DisplaySource['kind'];
  chosenId: string | undefined;
  onChoose: (id: string) => void;
  onStart: (id: string) => void;
}

/** The windows or screens of this computer, as they look now. */
export function ScreenSources({ sources, kind, chosenId, onChoose, onStart }: ScreenSourcesProps) {
  // Undefined and null both end up as an empty list here, which is why explain gets the original
  // sources and not this list.
  const shown = sources?.filter((source) => source.kind === kind) ?? [];
  if (shown.length === 0) return <p className="screen-sources-none">{explain(sources, kind)}</p>;
  return (
    <fieldset className="screen-sources" aria-label="Окна и экраны" onKeyDown={walkGrid}>
      {shown.map(({ id, name, thumbnail, appIcon }) => (
        <button
          key={id}
          type="button"
          title={name}
          aria-pressed={id === chosenId}
          onClick={() => onChoose(id)}
          onDoubleClick={() => onStart(id)}
        >
          <span className="screen-source-picture">
            {thumbnail ? <img src={thumbnail} alt="" /> : <Icon name="monitor" size={36} />}
          </span>
          <span className="screen-source-name">
            {appIcon && <img src={appIcon} alt="" />}
            <span>{name}</span>
          </span>
        </button>
      ))}
    </fieldset>
  );
}

function explain(sources: ScreenSourcesProps['sources'], kind: DisplaySource['kind']): string {
  const isWindow = kind === 'window';
  // The order matters: undefined has to be caught before the truthiness check. An empty list is
  // truthy and so gets the 'not found' texts, which leaves null for the last line.
  if (sources === undefined) return 'Ищем окна и экраны…';
  if (sources) return isWindow ? 'Открытых окон не найдено.' : 'Экраны не найдены.';
  return `${isWindow ? 'Окно' : 'Экран'} выберете в системном окне браузера после «Начать трансляцию». Звук компьютера браузер отдаёт, если отметить галку в «Режиме» и в его окне.`;
}
