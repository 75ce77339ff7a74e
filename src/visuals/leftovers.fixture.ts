/**
 * For tests: notes every frame callback, listener and observer from now on, and lists those that
 * are still alive. A listener on an element that has left the page counts as gone.
 */
export function watchLeftovers() {
  const alive = new Map<unknown, string>();
  // Filled by replace, one entry per patched method, and run by end.
  const undo: (() => void)[] = [];

  function replace<T extends object, K extends keyof T>(
    owner: T,
    name: K,
    make: (own: T[K]) => T[K],
  ) {
    // Read before the assignment, so that the replacement can call the original and end can put it
    // back.
    const own = owner[name];
    owner[name] = make(own);
    undo.push(() => {
      owner[name] = own;
    });
  }

  replace(window, 'requestAnimationFrame', (request) => (callback) => {
    // The callback runs in a later frame, when id is already assigned. The entry goes before the
    // callback runs, so a callback that throws is not listed as pending.
    const id = request((timeMs) => {
      alive.delete(id);
      callback(timeMs);
    });
    alive.set(id, 'frame callback');
    return id;
  });
  replace(window, 'cancelAnimationFrame', (cancel) => (id) => {
    alive.delete(id);
    cancel(id);
  });

  const listeners: { target: EventTarget; type: string; listener: unknown; key: symbol }[] = [];
  replace(
    EventTarget.prototype,
    'addEventListener',
    (add) =>
      function (this: EventTarget, type, listener, options) {
        // A bare addEventListener call in strict code has no this; the browser takes it as a call
        // on window.
        const target = this ?? window;
        // A fresh symbol per call keeps registrations of the same type apart in the map.
        const key = Symbol(type);
        listeners.push({ target, type, listener, key });
        alive.set(key, `listener "${type}"`);
        const signal = typeof options === 'object' ? options.signal : undefined;
        // Goes through the original add, so this helper listener is not noted as a leftover
        // itself.
        if (signal) add.call(signal, 'abort', () => alive.delete(key), { once: true });
        add.call(target, type, listener, options);
      },
  );
  replace(
    EventTarget.prototype,
    'removeEventListener',
    (remove) =>
      function (this: EventTarget, type, listener, options) {
        const target = this ?? window;
        for (const entry of listeners) {
          const isSame =
            entry.target === target && entry.type === type && entry.listener === listener;
          // No break here: adding the same listener twice leaves two entries, and one removal
          // clears both.
          if (isSame) alive.delete(entry.key);
        }
        remove.call(target, type, listener, options);
      },
  );

  for (const Observer of [ResizeObserver, IntersectionObserver, MutationObserver]) {
    const { prototype } = Observer as unknown as { prototype: ObserverMethods };
    replace(
      prototype,
      'observe',
      (observe) =>
        function (this: object, ...args) {
          // Keyed by the observer, so one that watches three elements is listed once, and a single
          // disconnect clears it.
          alive.set(this, Observer.name);
          observe.apply(this, args);
        },
    );
    replace(
      prototype,
      'disconnect',
      (disconnect) =>
        function (this: object) {
          alive.delete(this);
          disconnect.call(this);
        },
    );
  }

  return {
    list(): string[] {
      for (const { target, key } of listeners) {
        // Window and other targets that are not nodes cannot leave the page, so their listeners
        // stay listed until removed or aborted.
        if (target instanceof Node && !target.isConnected) alive.delete(key);
      }
      return [...alive.values()];
    },
    end() {
      // Without this call the patched methods stay in place and keep recording for whatever runs
      // next.
      for (const restore of undo.reverse()) restore();
    },
  };
}

/**
 * The part that the three observer classes share, so that one loop can patch them all.
 */
interface ObserverMethods {
  observe(this: object, ...args: unknown[]): void;
  disconnect(this: object): void;
}
