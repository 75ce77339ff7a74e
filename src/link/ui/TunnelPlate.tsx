import { useEffect, useRef, useState } from 'react';
import { getBridge } from '../../bridge/bridge';
import { findTailscaleLoginUrl, TAILSCALE_LOGIN_HOST } from '../../common/tailscale-login';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { useIsControlled } from '../state';
import { type TunnelKind, type TunnelView, tunnelStartFault, tunnelView } from './tunnel-view';
import './TunnelPlate.css';

/** Two other ways into this computer, for whoever has set them up: the host starts them. */
export function TunnelPlate() {
  const [view, setView] = useState<TunnelView | null>(null);
  /** What a start has said; states don't always repeat it. */
  const [saidUrl, setSaidUrl] = useState<string | null>(null);
  const [fault, setFault] = useState<string | null>(null);
  const [busy, setBusy] = useState<TunnelKind | null>(null);
  /** Changes with each question to the host, because an answer counts only while no newer one is asked. */
  const question = useRef(0);

  async function refresh(): Promise<void> {
    const mine = ++question.current;
    const status = await getBridge()
      .linkTunnels?.()
      .catch(() => null);
    if (mine !== question.current) return;
    const fresh = tunnelView(status ?? null);
    setView(fresh);
    setSaidUrl((known) => (fresh.tailscale === 'running' ? null : (fresh.loginUrl ?? known)));
  }

  async function start(kind: TunnelKind): Promise<void> {
    const { linkTunnelStart } = getBridge();
    if (!linkTunnelStart) return;
    const mine = ++question.current;
    setBusy(kind);
    setFault(null);
    const answer = await linkTunnelStart(kind).catch(() => null);
    if (mine !== question.current) return;
    if (answer) {
      setFault(tunnelStartFault(kind, answer));
      const url = findTailscaleLoginUrl(`${answer.text}\n${answer.error}`);
      if (url) setSaidUrl(url);
    } else {
      const { sshNote, tailscaleNote } = tunnelView(null);
      setFault(kind === 'ssh' ? sshNote : tailscaleNote);
    }
    setBusy(null);
    await refresh();
  }

  async function open(url: string): Promise<void> {
    const isOpen = await getBridge()
      .linkTunnelOpen?.(url)
      .catch(() => false);
    if (isOpen === false) setFault('Страница входа не открылась.');
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the plate is shown
  useEffect(() => {
    void refresh();
    return () => void question.current++;
  }, []);

  return (
    <TunnelPlateView
      view={view}
      busy={busy}
      loginUrl={view?.loginUrl ?? saidUrl}
      fault={fault}
      onStart={(kind) => void start(kind)}
      onOpen={(url) => void open(url)}
    />
  );
}

interface TunnelPlateViewProps {
  /** Null until the host has answered. */
  view: TunnelView | null;
  /** What is being started. */
  busy: TunnelKind | null;
  loginUrl: string | null;
  fault: string | null;
  onStart: (kind: TunnelKind) => void;
  onOpen: (url: string) => void;
}

function TunnelPlateView(props: TunnelPlateViewProps) {
  const { view, busy, loginUrl, fault, onStart, onOpen } = props;
  // A visitor could press them, and come back by a way that no button here closes.
  const isLocked = useIsControlled() || busy !== null;
  return (
    <section className="link-plate link-tunnels" aria-label="SSH и Tailscale">
      <div className="link-lead">
        SSH и Tailscale этого компьютера. <TunnelHelp />
      </div>
      <div className="link-tunnel">
        <p data-state={busy === 'ssh' ? 'starting' : view?.ssh}>
          {view?.sshNote ?? 'Проверяем SSH.'}
        </p>
        <Button disabled={isLocked || !view?.sshCanStart} onClick={() => onStart('ssh')}>
          Прокинуть SSH
        </Button>
      </div>
      <div className="link-tunnel">
        <p data-state={busy === 'tailscale' ? 'starting' : view?.tailscale}>
          {view?.tailscaleNote ?? 'Проверяем Tailscale.'}
        </p>
        {loginUrl && <small translate="no">{loginUrl}</small>}
        <Button
          disabled={isLocked || !view?.tailscaleCanStart}
          onClick={() => onStart('tailscale')}
        >
          Прокинуть Tailscale
        </Button>
        {loginUrl && (
          <Button kind="primary" disabled={isLocked} onClick={() => onOpen(loginUrl)}>
            Открыть вход
          </Button>
        )}
      </div>
      {fault && <p role="alert">{fault}</p>}
    </section>
  );
}

function TunnelHelp() {
  return (
    <HelpPopover title="Что делают эти кнопки">
      <p>
        Кнопка SSH запускает уже поставленную службу. Файл настроек и способ входа остаются как
        есть. Нет службы – её ставят в компонентах Windows.
      </p>
      <p>
        Кнопка Tailscale включает программу и оставляет её работать после выхода из учётки. DNS и
        маршруты компьютера остаются своими.
      </p>
      <p>
        Страница входа открывается кнопкой «Открыть вход» и только на адрес {TAILSCALE_LOGIN_HOST}.
      </p>
      <p>Сеанс виден на этом компьютере. Кнопка «Остановить» его закрывает.</p>
    </HelpPopover>
  );
}
