/**
 * Settings that are secrets. The desktop host keeps them sealed by the system's secure storage, like
 * the password, and never in the clear; the settings table is checked against this list.
 */
export const SEALED_SETTINGS = ['telegramBotToken', 'turnPassword', 'passportTokens'] as const;

export type SealedSetting = (typeof SEALED_SETTINGS)[number];
