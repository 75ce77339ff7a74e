/*
 * Places the people of a call on an ellipse, draws a ray to each from the centre and lights those
 * who speak. useLevels polls the loudness and coarsens it, and keeps its old object when nothing
 * visible has changed, so such a poll causes no render. When something has changed, the memoised
 * Companion is drawn again just for people whose own props differ. That works as long as the
 * parent keeps the same person objects between renders.
 */
import { type CSSProperties, memo, useEffect, useState } from 'react';
import { hasSameFields, ownValue } from '../../../common/record';
import { PlanetBadge } from '../../../visuals/avatar';
import { TURN } from '../../../visuals/particles/points';
import './CompanionStage.css';

/**
 * People after the tenth are left out, and the count in the centre covers those shown.
 */
const MOST_SHOWN = 10;
/**
 * The compact look starts with the seventh person.
 */
const MANY = 6;
/**
 * At or below this a level counts as silence.
 */
const SPEAKS_ABOVE = 0.035;
const POLL_MS = 250;
const DOTS = 48;

export interface CompanionPerson {
  id: string;
  name: string;
  muted?: boolean;
  /** Said under the name. */
  note?: string;
  /** Of the planet. */
  level?: number;
  speaking?: boolean;
  /** False while the connection with that person still comes about. */
  active?: boolean;
}

interface CompanionStageProps {
  people: readonly CompanionPerson[];
  /** How loud each speaks, by id; always the same function. */
  readLevels?: () => Readonly<Record<string, number>>;
}

/** Whoever takes part in a call, around one centre; those who speak are lit. */
export function CompanionStage({ people, readLevels }: CompanionStageProps) {
  const levels = useLevels(readLevels);
  const shown = people.slice(0, MOST_SHOWN);
  const isCompact = shown.length > MANY;
  const places = shown.map((person, index) => {
    // Someone without a reading counts as silent.
    const voice = ownValue(levels, person.id) ?? 0;
    // Either the caller says so or the level shows it, so a person can be lit while their voice is
    // 0.
    const isSpeaking = person.speaking || voice > 0;
    // The coordinates are spread into plain numbers, since a new object for each render would
    // defeat the shallow comparison of memo.
    return { person, voice, isSpeaking, ...placeOf(index, shown.length) };
  });
  return (
    <section
      className={isCompact ? 'companions compact' : 'companions'}
      aria-label="Участники разговора"
    >
      <Orbit />
      <svg className="companion-rays" viewBox="0 0 100 100" aria-hidden>
        {places.map(({ person, isSpeaking, x, y }) => (
          <line
            key={person.id}
            className={isSpeaking ? 'speaking' : undefined}
            x1="50"
            y1="48"
            x2={x}
            y2={y}
          />
        ))}
      </svg>
      <div className="companion-centre" aria-hidden>
        <b>ОРВАНТА</b>
        <span>
          {shown.length} / {MOST_SHOWN}
        </span>
      </div>
      {places.map((place) => (
        <Companion key={place.person.id} {...place} isCompact={isCompact} />
      ))}
    </section>
  );
}

interface CompanionProps {
  person: CompanionPerson;
  voice: number;
  isSpeaking: boolean;
  isCompact: boolean;
  x: number;
  y: number;
}

/** Somebody speaks in every moment, and the others stay as they are. */
const Companion = memo(function Companion(props: CompanionProps) {
  const { person, voice, isSpeaking, isCompact, x, y } = props;
  const { name, muted, note, level = 1, active } = person;
  // Only an explicit false means connecting; a person without the field counts as connected.
  const classes = ['companion', isSpeaking && 'speaking', active === false && 'connecting'];
  return (
    <div
      role="img"
      aria-label={describe(person, isSpeaking)}
      className={classes.filter(Boolean).join(' ')}
      style={{ left: `${x}%`, top: `${y}%`, '--voice': voice.toFixed(1) } as CSSProperties}
    >
      <span className="companion-planet">
        <PlanetBadge level={level} letter={name} size={isCompact ? 40 : 54} />
      </span>
      <b title={name}>{name}</b>
      {(muted || note) && <small>{muted ? 'Микрофон выкл.' : note}</small>}
    </div>
  );
});

/** What stays as it is, and one layer that flows round. */
const Orbit = memo(function Orbit() {
  return (
    <>
      <svg className="companion-orbit" viewBox="0 0 100 100" aria-hidden>
        <ellipse cx="50" cy="48" rx="33" ry="31" />
        <ellipse className="inner" cx="50" cy="48" rx="24" ry="22" />
        {Array.from({ length: DOTS }, (_, index) => {
          const angle = (TURN * index) / DOTS;
          const [x, y] = [50 + 44 * Math.cos(angle), 48 + 42 * Math.sin(angle)];
          // Every fourth dot is larger, which makes 12 of the 48.
          return <circle key={angle} cx={x} cy={y} r={index % 4 === 0 ? 0.3 : 0.13} />;
        })}
      </svg>
      <div className="companion-flow" aria-hidden>
        <i />
      </div>
    </>
  );
});

function useLevels(
  readLevels: CompanionStageProps['readLevels'],
): Readonly<Record<string, number>> {
  const [levels, setLevels] = useState<Readonly<Record<string, number>>>({});
  useEffect(() => {
    // Without a reader no timer runs, and the levels stay as they are, empty at first.
    if (!readLevels) return;
    const read = () => {
      // A hidden page keeps its last levels; the timer goes on, and the first tick after the page
      // returns reads again.
      if (document.hidden) return;
      const voices = Object.entries(readLevels()).map(([id, level]) => [id, visibleVoice(level)]);
      const now: Readonly<Record<string, number>> = Object.fromEntries(voices);
      // Returning the previous object tells React that nothing changed.
      setLevels((before) => (hasSameFields(before, now) ? before : now));
    };
    // The first reading comes at once and doesn't wait for the first tick.
    read();
    const timer = setInterval(read, POLL_MS);
    return () => clearInterval(timer);
  }, [readLevels]);
  return levels;
}

/** In tenths: smaller differences aren't seen, and each would cost a new picture. */
function visibleVoice(level: number): number {
  // Anything above the threshold gives at least 0.1: a level of 0.04 would round to 0, and the
  // speaker would stay unlit. A level of 0.27 gives 0.3.
  return level > SPEAKS_ABOVE ? Math.max(1, Math.round(10 * level)) / 10 : 0;
}

/** In hundredths of the stage: two face each other, more go clockwise from the top. */
function placeOf(index: number, count: number): { x: number; y: number } {
  // With two people, index 0 gets half a turn and lands on the left at (17, 48), index 1 on the
  // right at (83, 48). For other counts, a quarter turn is taken off so that index 0 lands at the
  // top, (50, 17). As y grows downwards, larger angles go clockwise.
  const angle = count === 2 ? (index + 1) * (TURN / 2) : (index / count - 0.25) * TURN;
  // The centre and radii match the outer ellipse in Orbit; change them together, or the planets
  // leave their line.
  return { x: 50 + 33 * Math.cos(angle), y: 48 + 31 * Math.sin(angle) };
}

/**
 * An element with the role 'img' is read out by its label alone, so the label has to carry
 * everything. It names both the note and the muted microphone, where the visible line has room for
 * one of them.
 */
function describe({ name, note, muted, active }: CompanionPerson, isSpeaking: boolean): string {
  const parts = [
    name,
    note,
    isSpeaking && 'говорит',
    active === false && 'соединение',
    muted && 'микрофон выключен',
  ];
  return parts.filter(Boolean).join(', ');
}
