/*
 * Lays out the screen of the cabin being visited and holds the chat draft, because two children
 * need it: a mention picked in the people list is added to the same text that the chat field
 * edits. The cabin is looked up by its id on each render. Its kind decides where the player
 * stands: above the people for 'watch', under the chat for 'voice'.
 */
import { useState } from 'react';
import { Button } from '../../kit/Button';
import { unlockSound } from '../apply';
import { leaveRoom } from '../leave';
import { ChannelChat, focusChat } from './ChannelChat';
import { PasswordCard } from './PasswordCard';
import { PeopleCard } from './PeopleCard';
import { PlayerCard } from './PlayerCard';
import { ProposalsCard } from './ProposalsCard';
import { ReactionBar, ReactionLayer } from './Reactions';
import { RoomStage } from './RoomStage';
import { clearReport } from './report';
import { KIND_LABELS } from './texts';
import { useRooms } from './use-rooms';
import { VoiceCard } from './VoiceCard';
import './OpenChannel.css';

/** The cabin that the user is in. */
export function OpenChannel({ channelId }: { channelId: string }) {
  const { channels, soundUnlocked } = useRooms('channels', 'soundUnlocked');
  const [draft, setDraft] = useState('');
  const channel = channels.find(({ id }) => id === channelId);
  // An id with no match in the list draws nothing. This return has to stay below the hooks, so
  // that their order is the same in each render.
  if (!channel) return null;

  function mention(name: string): void {
    setDraft((text) => `${text}${text === '' || text.endsWith(' ') ? '' : ' '}@${name} `);
    focusChat();
  }

  return (
    <>
      <header className="rooms-head">
        <div>
          <small>{KIND_LABELS[channel.kind]}</small>
          <h2>{channel.name}</h2>
        </div>
        {!soundUnlocked && (
          <Button kind="primary" icon="speaker" onClick={unlockSound}>
            Включить звук
          </Button>
        )}
        <Button
          kind="danger"
          icon="phone-off"
          onClick={() => {
            clearReport();
            leaveRoom();
          }}
        >
          Выйти из каюты
        </Button>
      </header>
      <ReactionBar />
      <ReactionLayer />
      <RoomStage />
      {channel.kind === 'watch' && <PlayerCard kind="watch" />}
      <div className="rooms-pair">
        <PeopleCard onMention={mention} />
        <VoiceCard />
      </div>
      <ChannelChat draft={draft} onDraft={setDraft} />
      {channel.kind === 'voice' && <PlayerCard kind="voice" />}
      <div className="rooms-pair">
        <ProposalsCard />
        <PasswordCard channelId={channelId} />
      </div>
    </>
  );
}
