/*
 * Draws the panel of the present song. The panel looks the song up once and hands it to its parts;
 * without a song the names give way to a text about the silence, and a track with a link gets no
 * progress bar. What depends on more than the track, such as the pause, the countdown or a failed
 * download, is read by the parts themselves from the store or their hooks.
 */
import { Button } from '../../../kit/Button';
import { openOutside } from '../../../kit/open-outside';
import { useComputerMusic } from '../../computer-sound/players';
import { musicRoomManager } from '../../session/manager';
import type { MusicTrack } from '../state';
import { useMusic } from '../store';
import { MusicVolume } from './MusicVolume';
import { PlayerButtons } from './PlayerButtons';
import { useBringerNames } from './people-names';
import { UNNAMED, useCountdown, usePresentSong } from './present-song';
import { Record } from './Record';
import { SongProgress } from './SongProgress';
import './NowPlaying.css';

export function NowPlaying() {
  const track = usePresentSong();
  return (
    <div className="tunora-now">
      <Record track={track} />
      <div className="tunora-song">
        {track ? <SongNames track={track} /> : <Silence />}
        {track && !track.link && <SongProgress track={track} />}
        <Countdown />
        {track && <SongTrouble track={track} />}
      </div>
      <div className="tunora-controls">
        <PlayerButtons />
        <MusicVolume />
      </div>
    </div>
  );
}

function SongNames({ track }: { track: MusicTrack }) {
  const { title, artist } = track;
  // The hook takes a list and answers in its order, so the one track goes in as a list of one. A
  // null or undefined name reads as the user's own.
  const [name] = useBringerNames([track]);
  return (
    <>
      <h3 title={title}>{title || UNNAMED}</h3>
      <p>{[artist, name ?? 'от вас'].filter(Boolean).join(' · ')}</p>
    </>
  );
}

function Silence() {
  const computer = useComputerMusic();
  // The order decides. In a led cabin a queue with songs in it wins even for the leader, who is
  // then told how to replay it and not to add files.
  const hint = useMusic(({ state, isLeader, isLed, isAsking }) => {
    if (isLed && state?.queue.length) return 'Очередь доиграла. «Играть» начнёт её сначала.';
    if (isLeader) return 'Добавьте файлы mp3 – они заиграют у всех разом';
    if (isAsking) return 'Узнаём, что здесь играет…';
    return isLed ? 'Tunora ещё ничего не включил' : 'Tunora свободен';
  });
  return (
    <>
      <h3>{computer ?? 'Тишина'}</h3>
      <p>{computer ? 'Играет с компьютера' : hint}</p>
    </>
  );
}

function Countdown() {
  const seconds = useCountdown();
  // At zero this yields false, which React draws as nothing.
  return seconds > 0 && <p role="status">{`Открываем у всех через ${seconds}`}</p>;
}

/** What only a press can help with. */
function SongTrouble({ track: { link } }: { track: MusicTrack }) {
  const song = useMusic((music) => music.song);
  const request = () => musicRoomManager.music?.requestSong();
  // Browsers open no window of their own accord.
  if (link)
    return (
      <Button icon="link" onClick={() => openOutside(link)}>
        Открыть в Яндекс Музыке
      </Button>
    );
  // Linked tracks have returned above, so the states of a downloaded song matter only for the
  // others. Here nothing is fetched until the user agrees, as the request shows their address to
  // the server.
  if (song?.at === 'unasked') {
    return (
      <>
        <p>Песня лежит на чужом сервере. Он увидит ваш адрес в сети.</p>
        <Button icon="download" onClick={request}>
          Загрузить песню
        </Button>
      </>
    );
  }
  // A failure without a text draws nothing, retry button included.
  if (song?.at !== 'failed' || !song.text) return null;
  return (
    <>
      <p>{song.text}</p>
      <Button icon="refresh" onClick={request}>
        Попробовать ещё раз
      </Button>
    </>
  );
}
