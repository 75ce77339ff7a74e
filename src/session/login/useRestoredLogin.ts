import { useEffect, useState } from 'react';
import { DEFAULT_CHAT_DOMAIN } from '../../platform/build';
import { appLog } from '../../platform/log';
import { useSettings } from '../../platform/settings';
import type { LoginFields } from './manual-login';
import { logInAlone, restoreLogin } from './restore';

/** A quick login would otherwise show the form for the blink of an eye. */
const SPLASH_MS = 3000;

/** The form's fields, filled from the profile, and the login that starts by itself. */
export function useRestoredLogin() {
  const [fields, setFields] = useState(emptyFields);
  const [path, setPath] = useState('');
  const [isLoaded, setLoaded] = useState(false);
  const [autoLogin, setAutoLogin] = useState<'none' | 'running' | 'ended'>('none');
  const [isFresh, setFresh] = useState(true);

  useEffect(() => {
    const timer = setTimeout(() => setFresh(false), SPLASH_MS);
    return () => clearTimeout(timer);
  }, []);

  useEffect(() => {
    let isOpen = true;
    async function restore() {
      const restored = await restoreLogin(() => isOpen);
      if (!restored) return;
      setPath(restored.path);
      setFields((current) => ({ ...current, ...restored.fields }));
      if (!restored.autoLogin) return;
      setAutoLogin('running');
      await logInAlone(restored.autoLogin);
      setAutoLogin('ended');
    }
    restore()
      .catch((error) => appLog.warn('app', 'profile load on login failed', error))
      .finally(() => {
        if (isOpen) setLoaded(true);
      });
    return () => {
      isOpen = false;
    };
  }, []);

  return {
    fields,
    change: (changed: Partial<LoginFields>) => setFields((current) => ({ ...current, ...changed })),
    path,
    isLoaded,
    isEntering: autoLogin === 'running',
    isHeld: isFresh && autoLogin !== 'none',
  };
}

function emptyFields(): LoginFields {
  const domain = useSettings.getState().xmppDomain || DEFAULT_CHAT_DOMAIN;
  return { user: '', password: '', domain };
}
