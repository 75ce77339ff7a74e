import { useEffect, useState } from 'react';
import type { BareJid } from '../../common/jid';
import { createTypingController } from '../../messaging/sending/chat-states';

const TITLE_MS = 1400;

let titleTimer: ReturnType<typeof setTimeout> | undefined;

/** Tells the other side that somebody is writing, and the title bar, which writes along. */
export function useTypingSigns(to: BareJid) {
  const [signs] = useState(() => createTypingSigns(to));
  useEffect(() => signs.stop, [signs]);
  return signs;
}

function createTypingSigns(to: BareJid) {
  const controller = createTypingController(to);
  return {
    noteText(text: string): void {
      const hasWords = text.trim() !== '';
      if (hasWords) controller.onInput();
      setSelfTyping(hasWords);
    },
    noteSent(): void {
      controller.onSend();
      setSelfTyping(false);
    },
    noteLeft(): void {
      controller.onBlur();
      setSelfTyping(false);
    },
    stop(): void {
      controller.dispose();
      setSelfTyping(false);
    },
  };
}

function setSelfTyping(isOn: boolean): void {
  const { dataset } = document.documentElement;
  clearTimeout(titleTimer);
  // Writing the same value again would restyle the page with every key.
  if (isOn && !dataset.selfTyping) dataset.selfTyping = '1';
  if (isOn) titleTimer = setTimeout(setSelfTyping, TITLE_MS, false);
  else delete dataset.selfTyping;
}
