/*
 * Switches between the choice of a film and the theatre that plays it. The shared state decides,
 * except that a user may look for another film while the present one stays open for the cabin.
 */
import { useState } from 'react';
import { CloseButton } from '../../../kit/IconButton';
import { useEscape } from '../../../kit/overlay';
import { Theatre } from '../../ui/Theatre';
import { useFilm } from '../store';
import { ChooseFilm } from './ChooseFilm';
import { FilmControls } from './FilmControls';
import { FilmPicture } from './FilmPicture';
import './FilmPanel.css';

/** The cabin's cinema: what all of them watch, or what they could. */
export function FilmPanel({ onClose }: { onClose: () => void }) {
  const title = useFilm(({ state }) => state?.title ?? null);
  const url = useFilm(({ state }) => state?.url);
  /** The film in whose place the user looks for another one. */
  const [oldUrl, setOldUrl] = useState<string>();
  // This has to come first: without a film the url is undefined, and so is the old one at the
  // start.
  if (title === null) return <Foyer onClose={onClose} />;
  // Lasts only while the url stays the same. Once another film is opened the theatre is back by
  // itself; closing the choice returns to the present film.
  if (url === oldUrl) return <Foyer onClose={() => setOldUrl(undefined)} />;
  return (
    <Theatre
      label="Совместный просмотр"
      title={title}
      closeTitle="Закрыть просмотр"
      onClose={onClose}
      controls={<FilmControls />}
    >
      <FilmPicture onNext={() => setOldUrl(url)} />
    </Theatre>
  );
}

function Foyer({ onClose }: { onClose: () => void }) {
  useEscape(onClose);
  return (
    <section className="cabin-panel film-foyer" aria-label="Совместный просмотр">
      <header>
        <b>Совместный просмотр</b>
        <CloseButton title="Закрыть просмотр" onClick={onClose} />
      </header>
      <ChooseFilm />
      <div className="film-seats" />
    </section>
  );
}
