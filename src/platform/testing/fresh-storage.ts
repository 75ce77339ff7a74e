// Test files share one browser profile. Each begins as on a new computer, so that nothing another
// file has stored, such as a queued text, turns up in it.
localStorage.clear();
sessionStorage.clear();
await Promise.all(
  (await indexedDB.databases()).map(
    ({ name = '' }) =>
      new Promise((resolve) => {
        const request = indexedDB.deleteDatabase(name);
        // A page that is going away may hold it for a moment; the deletion then follows.
        request.onsuccess = request.onerror = request.onblocked = resolve;
      }),
  ),
);

export {};
