import { createElement } from 'react';
import { createRoot } from 'react-dom/client';
import { whileLoggedIn } from '../chats/account';
import { errorText } from '../platform/failure';
import { appLog } from '../platform/log';
import { CloseButton } from './IconButton';
import './toast.css';

const TOAST_MS = 8000;
const FADE_MS = 220;
const MAX_TOASTS = 4;
const LOGGED_LENGTH = 200;

export interface ToastOptions {
  /** Stays until its close button is pressed. */
  sticky?: boolean;
  /** Takes the place of what was said about the same before. */
  topic?: string;
  /** It isn't for the log: somebody has said it. */
  isSecret?: boolean;
  /** Where a press on the text leads; the toast closes with it. */
  onPress?(): void;
  /** The user has closed it. */
  onClose?(): void;
}

let toastRoot: HTMLElement | null = null;

// What was said to one account is not for the next, also what has failed while it was leaving.
whileLoggedIn(() => () => toastRoot?.replaceChildren());

/** What people call their chats and cabins is nobody else's business. */
const NAMES = /«.*»/gs;

/** Shows a message at the edge of the window without stopping anyone. */
export function showToast(text: unknown, options: ToastOptions = {}): void {
  const { sticky = false, topic, isSecret, onPress, onClose } = options;
  const message = String(text ?? '').trim() || 'Ошибка';
  const logged = isSecret ? '…' : message.replace(NAMES, '«…»').slice(0, LOGGED_LENGTH);
  appLog.info('ui', 'toast', { text: logged, sticky });

  const toast = document.createElement('div');
  toast.className = 'toast';
  toast.role = 'alert';
  const body = document.createElement(onPress ? 'button' : 'div');
  body.className = 'toast-text';
  body.textContent = message;
  if (onPress) {
    const press = () => {
      close();
      onPress();
    };
    body.addEventListener('click', press, { once: true });
  }
  const corner = document.createElement('div');
  const cornerRoot = createRoot(corner);
  cornerRoot.render(createElement(CloseButton, { onClick: closeByHand }));
  toast.append(body, corner);

  function closeByHand() {
    close();
    onClose?.();
  }
  const timer = sticky ? undefined : setTimeout(close, TOAST_MS);
  function close() {
    clearTimeout(timer);
    toast.classList.add('out');
    setTimeout(() => {
      toast.remove();
      cornerRoot.unmount();
    }, FADE_MS);
  }

  const root = openToastRoot();
  if (topic) {
    removeToast(topic);
    toast.dataset.topic = topic;
  }
  root.append(toast);
  for (const old of [...root.children].slice(0, -MAX_TOASTS)) old.remove();
}

/** Says why something that the user wanted did not come about. */
export function showError(error: unknown): void {
  showToast(errorText(error));
}

/** It is no longer true, or the user knows it already. */
export function removeToast(topic: string): void {
  for (const old of document.querySelectorAll(`.toast[data-topic="${topic}"]`)) old.remove();
}

/** A blocking alert would stop calls and timers, so every one of the page becomes a toast. */
export function installAlertToast(): void {
  window.alert = (message?: unknown) => showToast(String(message ?? ''));
  appLog.info('app', 'alert() routed to non-blocking toast');
}

function openToastRoot(): HTMLElement {
  if (toastRoot?.isConnected) return toastRoot;
  toastRoot = document.createElement('div');
  toastRoot.id = 'toast-root';
  document.body.append(toastRoot);
  return toastRoot;
}
