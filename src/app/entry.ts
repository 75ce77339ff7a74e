import { restoreRecords } from '../platform/restore-records';

// The modules of the application read their records as soon as they are loaded.
await restoreRecords();
await import('./main').catch(sayNotLoaded);

/** An installed page has no button of its own that would load it again. */
function sayNotLoaded(error: unknown): never {
  const words = document.createElement('p');
  words.role = 'alert';
  words.textContent = 'Приложение не загрузилось. Возможно, прервалась связь.';
  const button = document.createElement('button');
  button.textContent = 'Загрузить снова';
  button.onclick = () => location.reload();
  // The style sheets may be missing, too.
  const font = 'font: 16px / 1.5 system-ui, sans-serif';
  words.style.cssText = `margin: 40vh 24px 20px; color: #e9e6df; ${font}`;
  button.style.cssText = `padding: 10px 18px; border: 0; border-radius: 12px; color: #14110a; background: #d9b45b; ${font}`;
  document.body.style.textAlign = 'center';
  document.body.replaceChildren(words, button);
  throw error;
}
