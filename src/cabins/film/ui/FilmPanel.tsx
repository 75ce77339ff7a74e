import { CloseButton } from '../../../kit/IconButton';
import { useEscape } from '../../../kit/overlay';
import { useFilm } from '../store';
import { ChooseFilm } from './ChooseFilm';
import { FilmScreen } from './FilmScreen';
import './FilmPanel.css';

/** The cabin's cinema: what all of them watch, or what they could. */
export function FilmPanel({ onClose }: { onClose: () => void }) {
  const url = useFilm(({ state }) => state?.url);
  useEscape(onClose);
  if (url) return <FilmScreen key={url} onClose={onClose} />;
  return (
    <section className="cabin-panel film-foyer" aria-label="Совместный просмотр">
      <header>
        <b>Совместный просмотр</b>
        <CloseButton title="Закрыть просмотр" onClick={onClose} />
      </header>
      <ChooseFilm />
    </section>
  );
}
