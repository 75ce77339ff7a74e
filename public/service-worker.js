// Lives beside an installed page, and goes on without it. Messages from here to the page: "push", and
// { pressed } with the chat whose notice was pressed. From the page to here: "take over", when the
// user wants the version that this file came with.

self.addEventListener('activate', (event) => event.waitUntil(self.clients.claim()));

self.addEventListener('message', ({ data }) => {
  if (data === 'take over') self.skipWaiting();
});

// What has come is sealed, and only the page can open it.
self.addEventListener('push', (event) => event.waitUntil(tellOfPush()));

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  event.waitUntil(showPage(event.notification.data));
});

async function tellOfPush() {
  // Always, because browsers end a subscription whose pushes show nothing.
  await self.registration.showNotification('Orvanta', {
    body: 'Новое сообщение или звонок',
    icon: 'icons/emblem-180.png',
    tag: 'push',
  });
  for (const page of await self.clients.matchAll({ type: 'window' })) page.postMessage('push');
}

async function showPage(pressed) {
  const [page] = await self.clients.matchAll({ type: 'window' });
  if (!page) return self.clients.openWindow('./');
  // First, because whatever the page shows when it comes forward counts as read.
  page.postMessage({ pressed });
  return page.focus();
}
