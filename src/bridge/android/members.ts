/*
 * Gathers the bridge members for Android into one object, giving history and kept files the same
 * storage directory and saving another. Where two parts had a member of the same name, the later
 * spread would win.
 */
import type { BridgeSubstitutes } from '../bridge';
import { phonePlugin } from '../mobile';
import { createPhoneFiles } from './files';
import { createAndroidHistory } from './history';
import { createAndroidKeptFiles } from './kept-files';
import { omemoMembers } from './omemo';
import { createAndroidSaving } from './save-file';

/** What the Android shell keeps for the page; nothing in other builds. */
export function androidMembers(
  report: (text: string, details: object) => void = () => {},
): BridgeSubstitutes {
  const filesystem = phonePlugin('Filesystem');
  // The key store members look for their own plugin, so they don't depend on this one.
  if (!filesystem) return omemoMembers();
  return {
    ...omemoMembers(),
    ...createAndroidHistory(createPhoneFiles(filesystem, 'DATA'), report),
    ...createAndroidKeptFiles(createPhoneFiles(filesystem, 'DATA')),
    ...createAndroidSaving(createPhoneFiles(filesystem, 'DOCUMENTS')),
  };
}
