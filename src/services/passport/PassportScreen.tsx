/*
 * Draws the user's card with address, network and Telegram chips, binding actions and bot reports,
 * and puts the application state panel beside it. Session and binding state come from hooks, and
 * two plain functions turn them into chips; the bot reports read their snapshot on their own.
 * Clicks go to the binding functions or to the caller's handlers, and the card redraws when the
 * hooks deliver new state. An empty `jid` means a guest, who gets another help text and no form
 * for the head of the space.
 */
import { useSession } from '../../chats/store';
import type { ConnState } from '../../chats/types';
import { bareJid, jidLocal } from '../../common/jid';
import { Button } from '../../kit/Button';
import { HelpPopover } from '../../kit/HelpPopover';
import { openOutside } from '../../kit/open-outside';
import { OrbitStage } from '../../visuals/stage/OrbitStage';
import { AssistantLauncher } from '../assistant/AssistantLauncher';
import { formatMoment } from '../formats';
import {
  accountBinding,
  type BindRequest,
  useBinding,
  usePassportSnapshot,
  useTelegramHandle,
} from '../relay/binding';
import { useBindingOffered } from '../relay/relay';
import { passportTexts } from '../relay/texts';
import { type BindState, useTelegramBind } from '../relay/use-telegram-bind';
import { AppStatePanel } from './AppStatePanel';
import { SpaceHeadForm } from './SpaceHeadForm';
import './PassportScreen.css';

/**
 * Limits each service by position: of five reported stats the first four are shown, so the order
 * in the report decides what is seen.
 */
const SHOWN_STATS = 4;
const GUEST_HELP = 'Без аккаунта привязать Telegram нельзя.';

interface PassportScreenProps {
  displayName: string;
  domain: string;
  /** The own JID, or "" for a guest. */
  jid: string;
  onLogout: () => void;
  /** Left out where there is nothing to set. */
  onSettings?: () => void;
}

/**
 * The value is also written into the chip's class name, so renaming one changes the markup that
 * styles rely on.
 */
type ChipState = 'ok' | 'wait' | 'off';

/** Who the user is here, what the maker's bots know, and whether the application is all right. */
export function PassportScreen({ displayName, domain, jid, ...actions }: PassportScreenProps) {
  const conn = useSession((session) => session.conn);
  const handle = useTelegramHandle();
  const request = useBinding((binding) => binding.request);
  const canBind = useBindingOffered();
  // `state` and `note` tell how the open request is doing. The request itself is read separately,
  // and both are needed to tell an expired code from no request at all.
  const { state, note } = useTelegramBind();
  const { beginRequest, cancelRequest } = accountBinding();
  const [network, networkText] = networkChip(conn);
  const [telegram, telegramText] = telegramChip(handle, request, state);
  // Others reach the account, not this one connection of it.
  const address = bareJid(jid) || domain;
  return (
    <section className="passport" aria-label="Паспорт">
      <OrbitStage />
      <article className="passport-card">
        <header>
          <p className="passport-kicker">ORVANTA · ПАСПОРТ</p>
          <AssistantLauncher variant="hero" />
        </header>
        <h2>{displayName || 'Без имени'}</h2>
        {address && (
          <p className="passport-id" title="Адрес в сети Kinvora">
            <span>ID</span>{' '}
            <b translate="no">
              {jidLocal(address)}
              <wbr />
              {address.slice(jidLocal(address).length)}
            </b>
          </p>
        )}
        <div className="passport-state">
          <ul className="passport-chips" aria-label="Состояние">
            <li className={`passport-chip ${network}`}>Сеть: {networkText}</li>
            <li className={`passport-chip ${telegram}`}>Telegram: {telegramText}</li>
          </ul>
          <HelpPopover title="Как работает привязка Telegram" support>
            <p>{jid ? passportTexts(canBind).passportHelp : GUEST_HELP}</p>
          </HelpPopover>
        </div>
        {note && (
          <p className="passport-note" role="status">
            {note}
          </p>
        )}
        {request && state !== 'expired' && (
          <p className="passport-note">
            Запрос открыт{request.at !== null && ` ${formatMoment(request.at)}`}
          </p>
        )}
        <div className="passport-actions">
          {canBind && !handle && (
            <Button kind="primary" onClick={() => openOutside(beginRequest())}>
              {request ? 'Открыть запрос заново' : 'Привязать Telegram'}
            </Button>
          )}
          {request && <Button onClick={cancelRequest}>Отменить запрос</Button>}
          {actions.onSettings && (
            <Button icon="settings" onClick={actions.onSettings}>
              Параметры
            </Button>
          )}
          <Button onClick={actions.onLogout}>Выйти</Button>
        </div>
        {jid && <SpaceHeadForm />}
        <BotReports />
      </article>
      <AppStatePanel />
    </section>
  );
}

/**
 * A missing snapshot and one without services both end in an empty list, and then the whole
 * section goes, heading included.
 */
function BotReports() {
  const services = Object.entries(usePassportSnapshot()?.services ?? {});
  if (services.length === 0) return null;
  return (
    <section className="passport-bots" aria-label="Из ботов Telegram">
      <p className="passport-kicker">ИЗ БОТОВ TELEGRAM</p>
      {services.map(([key, { title, stats }]) => (
        <div key={key}>
          <b>{title}</b>
          <dl>
            {stats.slice(0, SHOWN_STATS).map(({ label, value }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a bot may use a label twice
              <div key={index}>
                <dt>{label}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
        </div>
      ))}
    </section>
  );
}

/**
 * The default branch takes in every state not named above, so a new connection state reads as "no
 * connection" until it gets a case.
 */
function networkChip(conn: ConnState): [ChipState, string] {
  switch (conn) {
    case 'online':
      return ['ok', 'на связи'];
    case 'connecting':
    case 'reconnecting':
      return ['wait', 'подключаемся…'];
    default:
      return ['off', 'нет связи'];
  }
}

/**
 * The first match wins. A confirmed handle outranks a request that is still open, and an open
 * request outranks "not bound".
 */
function telegramChip(
  handle: string,
  request: BindRequest | null,
  state: BindState,
): [ChipState, string] {
  if (handle) return ['ok', `подтверждён · ${handle}`];
  // `expired` counts only together with a request. Without one the chip falls through to "не
  // привязан", as there is no code left to speak of.
  if (request && state === 'expired') return ['off', 'код устарел'];
  // Both texts share the `wait` look. "ждём ответ бота" needs the state `waiting`; any other state
  // says merely that the request is open.
  if (request) return ['wait', state === 'waiting' ? 'ждём ответ бота' : 'запрос открыт'];
  return ['off', 'не привязан'];
}
