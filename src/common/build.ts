// Fixed when the application is built, for the host and the page alike.

/** Used wherever neither the login nor the settings name a domain. */
export const DEFAULT_CHAT_DOMAIN: string = import.meta.env.VITE_XMPP_DOMAIN || 'household.test';

const updateHost: string = import.meta.env.VITE_UPDATE_HOST || '';

/** Where reports go; empty where nobody receives them, and then nothing is sent. */
export const REPORT_URL = updateHost && `https://${updateHost}/report`;

/** What the radar tries to reach instead of its usual targets; its own file reads it. */
export const OWN_RADAR_TARGETS: string = import.meta.env.VITE_RADAR_TARGETS || '';

/** Where the packages for Android phones lie; empty where nobody publishes them. */
export const APK_FOLDER_URL = updateHost && `https://${updateHost}/android/`;

const updateKey: string = import.meta.env.VITE_UPDATE_KEY || '';

/** Where new versions come from, and the key that signs them; null in a build without either. */
export const UPDATE_SOURCE =
  updateHost && updateKey
    ? { url: `https://${updateHost}/desktop/`, publisherKey: updateKey }
    : null;
