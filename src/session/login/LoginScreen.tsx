import { useState } from 'react';
import { useSession } from '../../chats/store';
import { SpaceBackdrop } from '../../visuals/backdrop/SpaceBackdrop';
import { LoginMatter } from '../../visuals/particles/LoginMatter';
import { BootSplash } from '../../visuals/title/BootSplash';
import { LoginForm } from './LoginForm';
import { useRestoredLogin } from './useRestoredLogin';
import './LoginScreen.css';

const LOADING = 'Загрузка профиля…';

interface LoginScreenProps {
  /** Opens what the application offers without an account. */
  onGuest?: () => void;
}

/** What a household sees until somebody is logged in. */
export function LoginScreen({ onGuest }: LoginScreenProps) {
  // Shown while another part of the application starts; nothing here may begin a session then.
  const [isBooting] = useState(() => new URLSearchParams(location.search).get('boot') === '1');
  return (
    <main className="login-screen">
      {isBooting ? <BootSplash status={LOADING} /> : <LoginContent onGuest={onGuest} />}
    </main>
  );
}

function LoginContent({ onGuest }: LoginScreenProps) {
  const { fields, change, path, isLoaded, isEntering, isHeld } = useRestoredLogin();
  const isConnecting = useSession((session) => session.conn === 'connecting');
  if ((!isLoaded && !isConnecting) || isEntering || isHeld) {
    return <BootSplash status={isEntering ? 'Входим…' : LOADING} />;
  }
  return (
    <>
      <SpaceBackdrop density={0.6} />
      <LoginMatter />
      <LoginForm fields={fields} onChange={change} profilePath={path} onGuest={onGuest} />
    </>
  );
}
