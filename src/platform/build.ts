import { APPLICATION_VERSION } from '../common/version';

/** Fixed when the client is built; a household that builds its own names its server here. */
export const BuildConfig = {
  /**
   * The server's WebSocket address where it isn't the usual one of the domain. A path is one on
   * the server that the page comes from.
   */
  webSocketUrl: resolveWebSocketUrl(import.meta.env.VITE_XMPP_WS_URL || ''),
  /** A TURN server known at build time; an empty host means none. */
  turn: {
    host: import.meta.env.VITE_TURN_HOST || '',
    port: Number(import.meta.env.VITE_TURN_PORT) || 3478,
    turnsPort: Number(import.meta.env.VITE_TURNS_PORT) || 5349,
  },
  /** The address that wakes sleeping phones; empty where nobody does, and then nobody is told. */
  pushGateway: import.meta.env.VITE_PUSH_GATEWAY || '',
  /** By which browsers know the gateway: its public key for Web Push, as base64url text. */
  webPushKey: import.meta.env.VITE_WEB_PUSH_KEY || '',
};

export { APK_FOLDER_URL, DEFAULT_CHAT_DOMAIN, REPORT_URL } from '../common/build';

/** The maker's support chat; empty without one. */
export const SUPPORT_CHAT_URL = import.meta.env.VITE_SUPPORT_CHAT_URL || '';

/**
 * Passes requests on to Telegram for households that can't reach it, and learns the bot's token with
 * them; empty where there is none.
 */
export const TELEGRAM_RELAY_URL = (import.meta.env.VITE_TELEGRAM_RELAY_URL || '').replace(
  /\/$/,
  '',
);

/** Has the pictures of maps, by zoom, column and row; empty without one. */
export const MAP_TILES_URL = (import.meta.env.VITE_MAP_TILES_URL || '').replace(/\/$/, '');

export function buildVersion(): string {
  return APPLICATION_VERSION;
}

function resolveWebSocketUrl(address: string): string {
  return address && new URL(address, location.href).href.replace(/^http/, 'ws');
}
