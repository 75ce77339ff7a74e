/** The phone's lock screen, over which a call may show the app. No other machine has one. */
export const lockScreen = {
  isOver: async (): Promise<boolean> => false,
  exit(): void {},
};
