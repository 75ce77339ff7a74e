/** Runs jobs on the same thing one after the other, and jobs on different things side by side. */
export function createQueues() {
  const last = new Map<string, Promise<unknown>>();
  return {
    run<Result>(thing: string, job: () => Promise<Result>): Promise<Result> {
      // A failed job is told to whoever asked for it, not to the next in the queue.
      const turn = (last.get(thing) ?? Promise.resolve()).then(job, job);
      const forget = () => {
        if (last.get(thing) === turn) last.delete(thing);
      };
      last.set(thing, turn);
      turn.then(forget, forget);
      return turn;
    },

    /** Ends when everything that was asked for until now is done. */
    async settled(): Promise<void> {
      await Promise.allSettled(last.values());
    },
  };
}
