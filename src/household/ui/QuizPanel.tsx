/*
 * Draws the melody quiz by the state in the store. Without a quiz only the leader sees an offer to
 * start one; an open round shows the buzzer; a finished one names the winner, if there is one, and
 * the track.
 */
import { Button } from '../../kit/Button';
import { isDj, syncedNow } from '../clock';
import { buzzQuiz, closeQuiz, quizTracks, startQuizRound } from '../quiz';
import type { QuizState } from '../types';
import { report } from './report';
import { useRooms, useTicker } from './use-rooms';
import './QuizPanel.css';

const LOOK_MS = 250;

/** A few seconds of a track, and whoever knows it first. */
export function QuizPanel() {
  // 'playback' is subscribed to but not read: it holds the leader's id, and the result of isDj()
  // has to be asked for again when that changes.
  const { quiz, queue, available } = useRooms('quiz', 'queue', 'available', 'playback');
  // One button for both the first round and the next. It is disabled when quizTracks finds nothing
  // to play.
  const start = (
    <Button
      icon="star"
      disabled={quizTracks({ queue, available }).length === 0}
      onClick={() => void report(startQuizRound())}
    >
      {quiz ? 'Ещё раунд' : 'Угадай мелодию'}
    </Button>
  );
  if (!quiz) {
    return (
      isDj() && (
        <div className="rooms-offer">
          {start}
          <p className="rooms-note">
            Всем одновременно – пять секунд случайного трека из очереди, название скрыто. Кто первым
            нажмёт «Знаю!», тот и называет.
          </p>
        </div>
      )
    );
  }
  const { result } = quiz;
  return (
    <section className="rooms-quiz" aria-label="Угадай мелодию">
      <h4>Угадай мелодию</h4>
      {result ? (
        <>
          <p role="status">
            {result.winner ? `Первым нажал: ${result.winner}.` : 'Никто не нажал.'} Это был «
            {result.title}».
          </p>
          <div className="rooms-buttons">
            {isDj() && start}
            <Button onClick={closeQuiz}>Закрыть</Button>
          </div>
        </>
      ) : (
        <OpenRound quiz={quiz} />
      )}
    </section>
  );
}

function OpenRound({ quiz: { round, pressed } }: { quiz: QuizState }) {
  // The start is only a moment on the shared clock and brings no update of the store. The ticker
  // is what turns 'Приготовьтесь…' into the call to listen, up to about a quarter of a second
  // late.
  useTicker(true, LOOK_MS);
  const waiting = pressed ? 'Вы нажали. Ждём, кто был первым…' : 'Слушайте и жмите, если узнали!';
  return (
    <>
      <p role="status">{syncedNow() < round.startsAt ? 'Приготовьтесь…' : waiting}</p>
      <Button
        kind="primary"
        className="rooms-buzzer"
        disabled={pressed}
        onClick={() => void report(buzzQuiz())}
      >
        Знаю!
      </Button>
      <Button onClick={closeQuiz}>Выйти из игры</Button>
    </>
  );
}
