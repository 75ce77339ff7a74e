import { callController } from './controller';

/** For those who only want to know whether the user is on the telephone. */
export const currentCall = {
  isPresent(): boolean {
    const state = callController.current?.state;
    return state !== undefined && state !== 'ended' && state !== 'failed';
  },
  /** Calls back whenever a call begins, changes or ends; gives the end of that. */
  onChange: (listener: () => void): (() => void) => callController.on(listener),
};
