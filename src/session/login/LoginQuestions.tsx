import { SUPPORT_CHAT_URL } from '../../platform/build';
import { detectPlatform } from '../../platform/detect';

const QUESTIONS = [
  [
    'Где взять логин и домен?',
    'Их выдаёт тот, кто завёл вашу семью в Orvanta. Общего сервера нет – только домен вашей семьи или организации.',
  ],
  [
    'Нужно ли входить каждый раз?',
    detectPlatform() === 'web'
      ? 'В браузере – да: страница пароля не хранит. Его может запомнить сам браузер. Программа для компьютера и приложение для Android запоминают вход.'
      : 'Нет. Вход запоминается: в следующий раз приложение откроется сразу в переписке. Выйти – кнопкой «Выйти» в паспорте.',
  ],
  [
    'Забыли пароль или не получается войти?',
    SUPPORT_CHAT_URL
      ? 'Напишите в поддержку – поможем восстановить доступ.'
      : 'Новый пароль может задать тот, кто выдал вам логин.',
  ],
] as const;

export function LoginQuestions({ profilePath }: { profilePath: string }) {
  return (
    <div className="login-questions">
      {QUESTIONS.map(([question, answer]) => (
        <details key={question} name="login-question">
          <summary>{question}</summary>
          <p>{answer}</p>
        </details>
      ))}
      {profilePath && (
        <details name="login-question">
          <summary>Где хранится профиль?</summary>
          <p>
            <code>{profilePath}</code>
          </p>
        </details>
      )}
    </div>
  );
}
