import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '../../kit/Button';
import { isStandalone } from '../../platform/detect';
import { askPersistentStorage } from '../../platform/persistent-storage';
import { storedText } from '../../platform/stored-text';
import { initPush } from '../../session/push/start';
import { iosHomeDone, markIosHomeDone } from './home-screen';
import { InstallCoach } from './InstallCoach';
import { initInstallWatch, isInAppBrowser, isIos } from './install-watch';
import './InstallBanner.css';

const HIDDEN_KEY = 'oc_install_hidden_until';
const DAY_MS = 24 * 60 * 60 * 1000;

/** Leads to an icon on the home screen and to notifications: without both a phone stays silent. */
export function InstallBanner() {
  const [isHidden, setHidden] = useState(isInstallPromptHidden);
  const [isHomeDone, setHomeDone] = useState(iosHomeDone);
  const [isCoachOpen, setCoachOpen] = useState(false);
  const [permission, setPermission] = useState(notificationPermission);
  useEffect(initInstallWatch, []);

  const ios = isIos();

  function snooze() {
    const days = ios ? 2 : 7;
    storedText.write(HIDDEN_KEY, String(Date.now() + days * DAY_MS));
    setHidden(true);
  }

  function finishHome() {
    markIosHomeDone();
    setHomeDone(true);
    setCoachOpen(false);
  }

  async function ask() {
    await Notification.requestPermission().catch(() => {});
    const answer = notificationPermission();
    setPermission(answer);
    if (answer !== 'granted') return;
    void askPersistentStorage();
    void initPush();
  }

  if (isHidden) return null;
  if (isStandalone()) {
    switch (permission) {
      case 'granted':
      case 'none':
        return null;
      case 'denied':
        return (
          <Banner
            title="Включите уведомления"
            text={
              ios
                ? 'Настройки телефона → Orvanta → Уведомления. Иначе сообщения не придут, пока приложение закрыто.'
                : 'Разрешите уведомления в настройках браузера.'
            }
          >
            <Button onClick={snooze}>Понятно</Button>
          </Banner>
        );
      case 'default':
        return (
          <Banner
            title="Разрешите уведомления"
            text="Ярлык уже есть. Остался один вопрос телефона – нажмите «Разрешить»."
          >
            <Button kind="primary" onClick={ask}>
              Разрешить
            </Button>
            <Button onClick={snooze}>Позже</Button>
          </Banner>
        );
    }
  }
  if (!ios || isHomeDone) return null;
  const inApp = isInAppBrowser();
  return (
    <Banner
      title="Для iPhone: ярлык на экран «Домой»"
      text={
        inApp
          ? 'Откройте страницу в Safari. Отсюда ярлык не ставится.'
          : 'Без этого iPhone не покажет звонки и сообщения, пока приложение закрыто.'
      }
    >
      <Button kind="primary" className="install-show" onClick={() => setCoachOpen(true)}>
        Показать, куда нажимать
      </Button>
      <Button onClick={finishHome}>Я уже добавил</Button>
      <Button onClick={snooze}>Позже</Button>
      {isCoachOpen && (
        <InstallCoach inApp={inApp} onClose={() => setCoachOpen(false)} onDone={finishHome} />
      )}
    </Banner>
  );
}

function Banner({ title, text, children }: { title: string; text: string; children: ReactNode }) {
  return (
    <aside className="install-banner" aria-label={title}>
      <img src="./icons/emblem.svg" alt="" width={44} height={44} />
      <div className="install-words">
        <h2>{title}</h2>
        <p>{text}</p>
      </div>
      <div className="install-buttons">{children}</div>
    </aside>
  );
}

function isInstallPromptHidden(): boolean {
  return Number(storedText.read(HIDDEN_KEY)) > Date.now();
}

function notificationPermission(): NotificationPermission | 'none' {
  return 'Notification' in window ? Notification.permission : 'none';
}
