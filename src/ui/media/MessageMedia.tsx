import { useState } from 'react';
import { type FileKind, shownFileName } from '../../chats/readable-text';
import { senderJid } from '../../chats/sender-name';
import { useSession } from '../../chats/store';
import type { ChatMessage } from '../../chats/types';
import type { BareJid } from '../../common/jid';
import { isKnownServer } from '../../messaging/files/known-server';
import { useListState } from '../parts/list-state';
import { canShowInPlace } from '../parts/shown-types';
import { VideoNote } from '../video-notes/VideoNote';
import { FileRow } from './FileRow';
import { LazyMedia } from './LazyMedia';
import { MessageImage } from './MessageImage';
import { MessageVideo } from './MessageVideo';
import { MissingFile } from './MissingFile';
import { fileUrlOf } from './media-files';
import { pictureBox } from './picture-box';
import { Sticker } from './Sticker';
import { TransferProgress } from './TransferProgress';
import { isLocalLink } from './useDecryptedMedia';
import { VoicePlayer } from './VoicePlayer';
import { voiceId } from './voices';
import './MessageMedia.css';

interface MessageMediaProps {
  message: ChatMessage;
  kind: FileKind;
  peerJid: BareJid;
}

/** The file of a message: seen or played where that is possible, else a row that saves it. */
export function MessageMedia({ message, kind, peerJid }: MessageMediaProps) {
  const { id, mime, fileName, mediaSize } = message;
  const url = fileUrlOf(message);
  const [unreadable, setUnreadable] = useState('');
  const isShown = kind !== 'file' && canShowInPlace(kind, mime, fileName);
  if (!isShown || !url || unreadable === url) {
    return <FileRow message={message} kind={kind} />;
  }

  const onUnreadable = () => setUnreadable(url);
  const onSize = (width: number, height: number) =>
    useSession.getState().setMediaSize(peerJid, id, { width, height });
  const media = {
    url,
    mime,
    chat: peerJid,
    isForeign: !isKnownServer(url, senderJid(message)),
    gone: <MissingFile kind={kind} name={shownFileName(message)} />,
  };

  switch (kind) {
    case 'image':
    case 'video': {
      const { width, height, isFilled } = pictureBox(mediaSize);
      const className = isFilled ? 'msg-picture' : 'msg-picture small';
      const shape = { '--width': `${width}px`, aspectRatio: `${width} / ${height}` };
      return (
        <div className={className} style={shape}>
          <LazyMedia
            // An own photo is replaced by what was sent of it, and must not blink.
            key={isLocalLink(url) ? 'own' : url}
            {...media}
            className="msg-picture-file"
          >
            {(src, isAwaited) =>
              kind === 'image' ? (
                <MessageImage
                  src={src}
                  name={fileName}
                  onOpen={() => useListState.setState({ picture: { src, name: fileName } })}
                  onSize={onSize}
                  onUnreadable={onUnreadable}
                />
              ) : (
                <MessageVideo
                  id={voiceId(message)}
                  src={src}
                  isAwaited={isAwaited}
                  name={fileName}
                  onSize={onSize}
                  onUnreadable={onUnreadable}
                />
              )
            }
          </LazyMedia>
          <TransferProgress messageId={id} />
        </div>
      );
    }
    case 'audio':
      return (
        <div className="msg-voice">
          {shownFileName(message) && <b>{shownFileName(message)}</b>}
          <LazyMedia key={url} {...media} className="msg-voice-file">
            {(src) => (
              <VoicePlayer id={voiceId(message)} url={url} src={src} onUnreadable={onUnreadable} />
            )}
          </LazyMedia>
          <TransferProgress messageId={id} />
        </div>
      );
    case 'sticker':
      return (
        <LazyMedia key={url} {...media} className="msg-sticker">
          {(src) => <Sticker src={src} message={message} onUnreadable={onUnreadable} />}
        </LazyMedia>
      );
    case 'videonote':
      return (
        <div className="msg-video-note">
          <LazyMedia
            key={url}
            {...media}
            mime={mime || 'video/webm'}
            className="msg-video-note-file"
          >
            {(src) => (
              <VideoNote id={voiceId(message)} url={url} src={src} onUnreadable={onUnreadable} />
            )}
          </LazyMedia>
          <TransferProgress messageId={id} />
        </div>
      );
  }
}
