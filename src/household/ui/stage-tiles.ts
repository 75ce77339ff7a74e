/*
 * Builds the tiles of the stage out of plain store values, keeping no state itself. `stageTiles`
 * takes the pictures from the media feeds while connected, otherwise from the user's own captures,
 * and then adds an avatar for whoever has no camera picture. All tiles get their name through
 * `nameOf`.
 */
import type { MediaFeed, RoomsMediaState, RoomsState } from '../store';
import type { RoomsParticipant } from '../types';
import { localCameraStream, localScreenStream } from '../voice';
import { nameOf } from './texts';

export interface StageTile {
  readonly key: string;
  /** null when their picture is here before them. */
  readonly person: RoomsParticipant | null;
  readonly name: string;
  readonly kind: 'camera' | 'screen' | 'avatar';
  readonly feed: MediaFeed | null;
  readonly stream: MediaStream | null;
  /** People know their own face from the mirror. */
  readonly isMirrored: boolean;
}

/** What is to be seen of the cabin: pictures, and then whoever has none. Empty without any picture. */
export function stageTiles(
  rooms: Pick<RoomsState, 'participants' | 'cameraOn' | 'screenOn'>,
  media: Pick<RoomsMediaState, 'connected' | 'feeds'>,
): readonly StageTile[] {
  const pictures = media.connected
    ? media.feeds.map((feed) => feedTile(feed, rooms.participants))
    : ownPictures(rooms);
  // Avatars alone make no stage: three people without a picture give an empty list, not three
  // avatars.
  if (pictures.length === 0) return pictures;
  // Only cameras count here. Somebody who shares just a screen gets two tiles, the screen and an
  // avatar.
  const seen = pictures.filter(({ kind }) => kind === 'camera').map(({ person }) => person);
  const others = rooms.participants
    .filter((person) => !seen.includes(person))
    .map((person) => tileOf(person, 'avatar', null));
  return [...pictures, ...others];
}

function feedTile(feed: MediaFeed, participants: readonly RoomsParticipant[]): StageTile {
  const { key, peerId, source: kind, stream, local } = feed;
  // A feed can name a `peerId` that isn't among the participants yet; its tile is shown all the
  // same, under a general name.
  const person = participants.find((other) => other.peerId === peerId) ?? null;
  const name = person ? nameOf(person) : 'Участник';
  return { key, person, name, kind, feed, stream, isMirrored: local && kind === 'camera' };
}

/** Without a server nobody else's picture comes. */
function ownPictures({ participants, cameraOn, screenOn }: Parameters<typeof stageTiles>[0]) {
  const self = participants.find((person) => person.self);
  const camera = cameraOn ? localCameraStream() : null;
  const screen = screenOn ? localScreenStream() : null;
  if (!self) return [];
  return [
    ...(camera ? [tileOf(self, 'camera', camera)] : []),
    ...(screen ? [tileOf(self, 'screen', screen)] : []),
  ];
}

function tileOf(
  person: RoomsParticipant,
  kind: StageTile['kind'],
  stream: MediaStream | null,
): StageTile {
  // The kind is part of the key, so one person's camera and screen stay two distinct tiles.
  const key = `${person.peerId}:${kind}`;
  const isMirrored = kind === 'camera';
  return { key, person, name: nameOf(person), kind, feed: null, stream, isMirrored };
}
