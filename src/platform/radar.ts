/** The network radar. Only the host has one yet, and it follows the profile by itself. */
export const radar = {
  setRadarEnabled(_on: boolean): void {},
  /** Its reports say whose device this is. */
  syncRadarAccount(_jid: string): void {},
};
