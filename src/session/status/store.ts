import { useMemo } from 'react';
import { create } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { ConnState } from '../../chats/types';
import type { UpdateState } from '../../common/bridge';
import { storedText, type TextStorage } from '../../platform/stored-text';
import {
  connectionJournalText,
  loadStatusJournal,
  type StatusJournal,
  type StatusJournalKind,
  saveStatusJournal,
  updateJournalText,
  withNote,
} from './journal';
import { deriveStatus, humanTextOf, type StatusFields, type StatusView } from './view';

interface AppStatus extends StatusFields {
  /** Seconds until a downloaded version installs itself. */
  countdown: number | null;
  /** Oldest first. */
  journal: StatusJournal;

  setNet(conn: ConnState, down: boolean, error: string | null): void;
  /** Somebody publishes new versions for this build. */
  hasUpdater: boolean;
  setKeysProblem(text: string | null): void;
  setUpdate(update: UpdateState): void;
  setWebUpdate(waits: boolean): void;
  setCountdown(seconds: number | null): void;
  note(kind: StatusJournalKind, text: string): void;
}

/** What people are told about connection and updates, with the journal of how it came to that. */
export const useAppStatus = createAppStatus(storedText);

/** The storage keeps the end of the journal from one run to the next. */
export function createAppStatus(storage: TextStorage, now: () => number = Date.now) {
  let wasOnline = false;
  let journalledUpdate: UpdateState | null = null;
  let journalledHuman: string | null = null;

  return create<AppStatus>()((set, get) => {
    type Note = [kind: StatusJournalKind, text: string | null];

    function change(fields: Partial<AppStatus>, ...notes: Note[]): void {
      const after = { ...get(), ...fields };
      const human = humanTextOf(after);
      if (human !== journalledHuman) notes.push(['human', human]);
      journalledHuman = human;

      let { journal } = after;
      for (const [kind, text] of notes) {
        if (text !== null) journal = withNote(journal, kind, text, now());
      }
      set({ ...fields, journal });
      if (journal !== after.journal) saveStatusJournal(storage, journal);
    }

    return {
      netDown: false,
      conn: 'idle',
      sessionError: null,
      keysProblem: null,
      hasUpdater: false,
      update: { status: 'idle' },
      readyVer: null,
      webUpdate: false,
      countdown: null,
      journal: loadStatusJournal(storage),

      setNet(conn, down, error) {
        const before = { conn: get().conn, down: get().netDown, wasOnline };
        wasOnline ||= conn === 'online';
        const text = connectionJournalText(before, { conn, down, error });
        change({ conn, netDown: down, sessionError: error }, ['net', text]);
      },

      setUpdate(next) {
        const { update: previous, readyVer } = get();
        // A repeated check doesn't take back what the last one found.
        const isRecheck =
          next.status === 'checking' &&
          (previous.status === 'error' || previous.status === 'ready');
        const update = isRecheck ? previous : next;
        const notes: Note[] = [];
        if (update.status !== 'checking' && update.status !== 'idle') {
          notes.push(['update', updateJournalText(journalledUpdate, update)]);
          journalledUpdate = update;
        }
        change({ update, readyVer: readyVersion(update, readyVer) }, ...notes);
      },

      setKeysProblem: (keysProblem) => change({ keysProblem }),
      setWebUpdate: (webUpdate) => set({ webUpdate }),
      setCountdown: (countdown) => set({ countdown }),
      note: (kind, text) => change({}, [kind, text]),
    };
  });
}

export function useStatusView(): StatusView {
  const fields = useAppStatus(useShallow(statusFields));
  return useMemo(() => deriveStatus(fields), [fields]);
}

export function currentStatusView(): StatusView {
  return deriveStatus(useAppStatus.getState());
}

function statusFields(status: AppStatus): StatusFields {
  const { netDown, conn, sessionError, keysProblem, update, readyVer, webUpdate } = status;
  return { netDown, conn, sessionError, keysProblem, update, readyVer, webUpdate };
}

function readyVersion(update: UpdateState, previous: string | null): string | null {
  switch (update.status) {
    case 'ready':
      return update.version ?? '';
    case 'available':
    case 'downloading':
    case 'none':
      return null;
    default:
      return previous;
  }
}
