import { type ClipboardEvent, type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useSession } from '../../chats/store';
import type { BareJid } from '../../common/jid';
import { IconButton } from '../../kit/IconButton';
import { showToast } from '../../kit/toast';
import { useSettings } from '../../platform/settings';
import { opensKeyboard } from '../parts/focus';
import { renewReply, useReply } from '../parts/reply';
import { ProverbHint } from '../proverbs/ProverbHint';
import { pickProverb } from '../proverbs/pick-proverb';
import { VideoNoteButton } from '../video-notes/VideoNoteButton';
import { AttachButton } from './AttachButton';
import { DropHint } from './DropHint';
import { setChatDraft, useChatDraft } from './drafts';
import { EmojiButton } from './EmojiButton';
import { ReplyBar } from './ReplyBar';
import { StagedStrip } from './StagedStrip';
import { sendComposed, sendSticker } from './send-composed';
import { filesFromPaste, stageFiles } from './stage-files';
import { getStaged, removeStaged, useStaged } from './staged';
import { useTypingSigns } from './typing-signs';
import { useFileDrop } from './useFileDrop';
import { useVoice } from './voice/recorder';
import { VoiceControls } from './voice/VoiceControls';
import './Composer.css';

let lastProverb: string | undefined;

/** Where messages to a chat are written. Another chat takes another composer. */
export function Composer({ to }: { to: BareJid }) {
  const fieldRef = useRef<HTMLTextAreaElement>(null);
  const text = useChatDraft(to);
  const reply = useReply((state) => state.reply);
  const isNotes = useSession((session) => to === session.jid);
  // The keyboard of a phone has no Shift+Enter, and would never begin a new line.
  const sendsOnEnter = useSettings((settings) => settings.enterToSend) && !opensKeyboard();
  const [proverb, setProverb] = useState(nextProverb);
  const typing = useTypingSigns(to);
  const hasFiles = useStaged(to).length > 0;
  const isRecording = useVoice(({ take }) => take !== null);
  const canSend = !isRecording && (text.trim() !== '' || hasFiles);
  const { isOver, dropEvents } = useFileDrop((files) => stageFiles(to, files));

  // Another chat has nothing to do with what was to be answered here.
  useEffect(() => useReply.getState().clearReply, []);
  useEffect(() => {
    const takeFocus = () => focusSoon(fieldRef.current);
    if (!opensKeyboard()) takeFocus();
    window.addEventListener('composer:focus-request', takeFocus);
    return () => window.removeEventListener('composer:focus-request', takeFocus);
  }, []);

  function change(next: string): void {
    setChatDraft(to, next);
    typing.noteText(next);
  }

  function send(): void {
    const composed = { files: getStaged(to), body: text.trim(), reply };
    if (!composed.body && composed.files.length === 0) return;
    if (renewReply(to)) {
      showToast('Сообщение изменили, пока вы отвечали. Проверьте ответ и отправьте ещё раз.');
      return;
    }
    removeStaged(to);
    setChatDraft(to, '');
    useReply.getState().clearReply();
    setProverb(nextProverb());
    typing.noteSent();
    window.dispatchEvent(new Event('oc-scroll-bottom'));
    focusSoon(fieldRef.current);
    sendComposed(to, composed);
  }

  function takeFiles(event: ClipboardEvent): void {
    const files = filesFromPaste(event.clipboardData);
    if (files.length === 0) return;
    event.preventDefault();
    stageFiles(to, files);
  }

  function handleKey(event: KeyboardEvent): void {
    if (event.key === 'Escape' && reply) {
      event.preventDefault();
      useReply.getState().clearReply();
    }
    const isWanted = sendsOnEnter || event.ctrlKey || event.metaKey;
    // An Enter may also choose a word that the keyboard offers.
    const isFree = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    if (!isFree || !isWanted) return;
    event.preventDefault();
    send();
  }

  return (
    <form
      className="composer"
      onSubmit={(event) => {
        event.preventDefault();
        send();
      }}
      {...dropEvents}
    >
      {isOver && <DropHint text="Отпустите файлы для отправки" />}
      {reply && <ReplyBar reply={reply} />}
      <StagedStrip chat={to} />
      <div className="composer-row">
        <EmojiButton
          onEmoji={(emoji) => change(text + emoji)}
          onSticker={(sticker, picture) => sendSticker(to, sticker, picture)}
          onLeave={() => fieldRef.current?.focus()}
        />
        <label className="composer-field">
          <textarea
            ref={fieldRef}
            rows={1}
            aria-label="Сообщение"
            placeholder={isNotes ? 'Заметка для себя…' : undefined}
            value={text}
            lang="ru"
            spellCheck
            autoCapitalize="sentences"
            autoCorrect="on"
            autoComplete="off"
            enterKeyHint={sendsOnEnter ? 'send' : 'enter'}
            onChange={(event) => change(event.target.value)}
            onKeyDown={handleKey}
            onPaste={takeFiles}
            onBlur={typing.noteLeft}
          />
          {text === '' && !isNotes && <ProverbHint proverb={proverb} />}
        </label>
        <AttachButton to={to} />
        <VideoNoteButton to={to} />
        {canSend ? (
          <IconButton
            type="submit"
            className="composer-send"
            title="Отправить"
            icon="send"
            kind="primary"
            // The focus stays in the field, and with it a phone's keyboard.
            onMouseDown={(event) => event.preventDefault()}
          />
        ) : (
          <VoiceControls to={to} />
        )}
      </div>
    </form>
  );
}

/**
 * After the frame that the change brings, when whatever covered the field is gone. A text that the
 * user marks meanwhile stays marked.
 */
function focusSoon(field: HTMLElement | null): void {
  const marked = String(document.getSelection());
  requestAnimationFrame(() => {
    if (String(document.getSelection()) === marked) field?.focus();
  });
}

function nextProverb(): string {
  lastProverb = pickProverb(lastProverb);
  return lastProverb;
}
