declare global {
  interface ImportMeta {
    /** The build puts the values in place of the names. */
    readonly env: Record<string, string | undefined>;
  }
}

const updateHost = import.meta.env.VITE_UPDATE_HOST;
const publisherKey = import.meta.env.VITE_UPDATE_KEY;

/** Where new versions come from, and the key that signs them; null in a build without either. */
export const UPDATE_SOURCE =
  updateHost && publisherKey ? { url: `https://${updateHost}/desktop/`, publisherKey } : null;
