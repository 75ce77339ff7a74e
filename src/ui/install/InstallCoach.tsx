import { type ReactNode, useState } from 'react';
import { Button } from '../../kit/Button';
import { ModalCard } from '../../kit/ModalCard';
import './InstallCoach.css';

interface InstallStep {
  icon: keyof typeof GLYPHS;
  title: string;
  text: string;
}

const IOS_INSTALL_STEPS: readonly InstallStep[] = [
  {
    icon: 'share',
    title: 'Внизу экрана синяя кнопка',
    text: 'Квадратик со стрелкой вверх. Это «Поделиться». Нажмите на неё пальцем.',
  },
  {
    icon: 'home',
    title: 'Листайте список вниз',
    text: 'Ищите строку «На экран Домой». Нажмите её.',
  },
  {
    icon: 'plus',
    title: 'Справа вверху «Добавить»',
    text: 'Телефон спросит ещё раз. Нажмите «Добавить».',
  },
  {
    icon: 'home',
    title: 'Готово. Откройте ярлык',
    text: 'На рабочем столе появится иконка Orvanta. Нажмите её и разрешите уведомления, когда спросит.',
  },
];

const IN_APP_STEPS: readonly InstallStep[] = [
  {
    icon: 'safari',
    title: 'Сейчас вы не в Safari',
    text: 'Ярлык ставится только из браузера Safari. Нажмите кнопку «ещё» в этом приложении и выберите «Открыть в Safari».',
  },
];

/** As the phone itself draws them, because they are what the user looks for. */
const GLYPHS = {
  share: <path d="M12 14.5V3M8.2 6.6L12 2.8L15.8 6.6M8.5 9.5H6V21H18V9.5H15.5" />,
  plus: <path d="M4 4H20V20H4ZM12 8V16M8 12H16" />,
  home: <path d="M4 11.2L12 4L20 11.2M6.2 9.6V20H17.8V9.6M10 20V14.5H14V20" />,
  safari: (
    <>
      <circle cx="12" cy="12" r="9" />
      <path d="M16 8L13.4 13.4L8 16L10.6 10.6Z" />
    </>
  ),
} satisfies Record<string, ReactNode>;

interface InstallCoachProps {
  /** Another app shows the page. */
  inApp: boolean;
  onClose: () => void;
  onDone: () => void;
}

/** Shows one press after another; the browser's own buttons can't be pointed at. */
export function InstallCoach({ inApp, onClose, onDone }: InstallCoachProps) {
  const [index, setIndex] = useState(0);
  const steps = inApp ? IN_APP_STEPS : IOS_INSTALL_STEPS;
  const step = steps[index];
  if (!step) return null;
  const isLast = index === steps.length - 1;
  return (
    <ModalCard label="Как поставить на телефон" className="install-coach" onClose={onClose}>
      <p className="install-count">
        Шаг {index + 1} из {steps.length}
      </p>
      <div className="install-glyph" key={index}>
        <svg viewBox="0 0 24 24" width={56} height={56} aria-hidden="true">
          {GLYPHS[step.icon]}
        </svg>
      </div>
      <div aria-live="polite">
        <h2>{step.title}</h2>
        <p>{step.text}</p>
      </div>
      <div className="modal-actions">
        <Button onClick={index === 0 ? onClose : () => setIndex(index - 1)}>
          {index === 0 ? 'Закрыть' : 'Назад'}
        </Button>
        <Button
          kind="primary"
          data-first-focus
          onClick={isLast ? onDone : () => setIndex(index + 1)}
        >
          {isLast ? 'Готово, ярлык есть' : 'Дальше'}
        </Button>
      </div>
    </ModalCard>
  );
}
