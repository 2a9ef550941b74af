import { orElse, unheard } from "../kit/faults";
import { isRecord } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { withLargeCopies } from "../large-files/large-copies";
import { uploadMessageFile } from "../large-files/message-file-upload";
import { createBackgroundMessageSync, MESSAGE_SYNC_TAG } from "../outbox/background-message-sync";
import { createEntrustedTexts } from "../outbox/entrusted-texts";
import { createMessageQueueController } from "../outbox/message-queue-controller";
import { createQueuedMessageTransport } from "../outbox/queued-message-transport";
import { openWebPushNotification, personalNotification, readPush } from "../push/web-push-route";
import * as offlineStore from "../store/offline-store";
import { createHeavyFiles } from "./heavy-files";
import { preferCachedNative } from "./native-shell-version";
import { networkRead } from "./network-read";
import { offlineAssets, shellHashes } from "./offline-assets";
import { offlineCacheKey, offlineError, offlineJsonPath, offlineMediaPath, offlineShellPath } from "./offline-policy";
import { createOfflineHandlers, type NetworkNotice } from "./offline-sw-handlers";
import { createOlderWindows } from "./older-windows";
import { keepPackedShell, openShell, type Shell } from "./packed-shell";
import { SHELL, version, versionCode } from "./release";
import { precacheReleaseShell } from "./release-shell-precache";
import { handleShellActivation } from "./shell-activation";
import { cleanOldShellCaches, openShellCaches } from "./shell-cache-cleanup";
import { withPolicy } from "./shell-copy";
import { readShell } from "./shell-read";
import type { WorkerScope } from "./worker-scope";

/**
 * The service worker. It has no timer and no loop: it answers the requests of the pages, keeps the shell of its release
 * and sends the waiting messages when the platform wakes it.
 */

declare const self: WorkerScope;
/**
 * Put in by the build: the sizes of the shell's files and the SHA-256 of their pack, the files that every start needs,
 * the files outside the shell with their SHA-256, and one short digest of the shell.
 */
declare const __SHELL_SIZES__: number[];
declare const __PACK_DIGEST__: string;
declare const __START_PATHS__: string[];
declare const __HEAVY_HASHES__: Record<string, string>;
declare const __SHELL_DIGEST__: string;

/** Two builds of one release never share a cache: a page that is open goes on with the files of its own. */
const cacheName = `${SHELL}-${__SHELL_DIGEST__}`;
const { origin } = self.location;
const openOlderShells = async (except?: string) =>
  (await openShellCaches(caches, except)).map((cache) => openShell(cache));
const heavy = createHeavyFiles({ hashes: __HEAVY_HASHES__, origin });
/** The Android shell answers from its own package, which may be newer than this release. */
const isNativeShell = /QUILBANative\/|; wv\)/.test(self.navigator.userAgent);

/** Pages that answer at more than their own address. */
const aliases = { "/index.html": ["/", "/app"], "/login.html": ["/login", "/account"] };

async function tellPages(message: object): Promise<void> {
  for (const page of await self.clients.matchAll({ type: "window" })) page.postMessage(message);
}

const notify: NetworkNotice = (offline, saved, detail) => {
  tellPages({ type: "quilba-network", offline, saved, ...detail }).catch(unheard);
};
const { api, mutation, pieceLeaves, fileLeaves } = createOfflineHandlers({
  notify,
  store: withLargeCopies(offlineStore),
});
const sendPiece: Fetcher = async (url, options) => {
  pieceLeaves();
  return fetch(url, options);
};
const controller = createMessageQueueController({
  transportFactory: ({ owner }) =>
    createQueuedMessageTransport({
      owner,
      uploadInPieces: async (file, upload) => uploadMessageFile(file, { ...upload, owner, sender: sendPiece }),
    }),
});
const background = createBackgroundMessageSync({ controller });
const entrusted = createEntrustedTexts({ controller });
const olderWindows = createOlderWindows({
  clients: self.clients,
  openOlder: () => openOlderShells(cacheName),
  isTakingOver: () => self.registration.active?.state === "activating",
});

/* ---------- The release ---------- */

/**
 * Pages that the server renders itself, each with the addresses that its copy serves. Without these copies a slow line
 * would show the plain sign-in form, without the user's accounts. "/login" gets the copy of the account switch, because
 * the server redirects a signed-in user from it.
 */
const accountPages = { "/account": ["/account"], "/login?switch=1": ["/login?switch=1", "/login"] };

async function keepAccountPage(cache: Cache, page: string, addresses: string[]): Promise<void> {
  const answer = await networkRead(new Request(page, { cache: "no-store" }));
  if (!answer.ok || answer.redirected) return;
  for (const address of addresses) await cache.put(address, answer.clone());
}

/** Fills the cache of this release. A first installation has the pack, a later one most files from the older release. */
async function keepShell(): Promise<Cache> {
  // a failed try has left a cache, too
  const older = await openOlderShells();
  const cache = await caches.open(cacheName);
  const files = { hashes: shellHashes, cache, origin };
  const pack = { cache, paths: offlineAssets, sizes: __SHELL_SIZES__, digest: __PACK_DIGEST__, origin };
  const isPacked = older.length === 0 && (await keepPackedShell(pack).then(() => true, orElse(false)));
  if (isPacked) await precacheReleaseShell({ ...files, paths: __START_PATHS__, kept: [openShell(cache)] });
  else await precacheReleaseShell({ ...files, paths: offlineAssets, kept: older });
  return cache;
}

async function install(): Promise<void> {
  const cache = await keepShell();
  for (const [page, addresses] of Object.entries(aliases)) {
    const entry = await cache.match(page);
    if (!entry?.ok) throw new Error("App entry pages missing");
    for (const address of addresses) await cache.put(address, entry.clone());
  }
  await Promise.allSettled(Object.entries(accountPages).map((entry) => keepAccountPage(cache, ...entry)));
}

async function cleanUp(): Promise<void> {
  // the cache of a build that is just being installed looks like an old one. That build will clean up itself
  if (self.registration.installing || self.registration.waiting) return;
  // checking that this release is complete opens each of its files: that is needed only when there is an older cache
  const hasOlder = (await openShellCaches(caches, cacheName)).length > 0;
  if (hasOlder) await cleanOldShellCaches({ storage: caches, current: cacheName, required: offlineAssets, origin });
  await heavy.clean();
}

async function activate(): Promise<void> {
  await olderWindows.remember().catch(unheard);
  if (!olderWindows.areOpen()) await cleanUp().catch(unheard);
  await self.clients.claim();
}

async function cleanUpLate(): Promise<void> {
  if (await olderWindows.haveLeft()) await cleanUp();
}

self.addEventListener("install", (event) => event.waitUntil(install()));
self.addEventListener("activate", (event) => event.waitUntil(activate()));

/* ---------- Requests ---------- */

let ownShell: Promise<Shell> | undefined;
function openOwnShell(): Promise<Shell> {
  ownShell ??= caches.open(cacheName).then(
    (cache) => openShell(cache, true),
    (error) => {
      ownShell = undefined;
      throw error;
    },
  );
  return ownShell;
}

async function answerShell(request: Request, url: URL): Promise<Response> {
  let isPackageOlder = false;
  const reply = await readShell({
    request,
    url,
    key: offlineCacheKey(url),
    openCache: openOwnShell,
    digest: shellHashes[aliases["/index.html"].includes(url.pathname) ? "/index.html" : url.pathname],
    preferNative: isNativeShell
      ? (headers) => {
          isPackageOlder = preferCachedNative(SHELL, headers);
          return isPackageOlder;
        }
      : undefined,
    onOffline() {
      // the native shell gave an older file from its package, which says nothing about the network
      if (!isPackageOlder) notify(true);
    },
  });
  return withPolicy(reply, self.pagePolicy);
}

self.addEventListener("fetch", (event) => {
  const { request, clientId } = event;
  const url = new URL(request.url);
  const path = url.pathname;
  if (url.origin !== origin) return;
  if (path === "/api/upload-staging/chunk") {
    // only the browser's own way tells the page how much of a piece has left
    pieceLeaves();
  } else if (request.method !== "GET") {
    // a worker would go on sending after a reload, beside the new page, and browsers end its requests after 5 minutes
    if (path === "/api/upload" && fileLeaves()) return;
    if (/^\/(api|auth)\//.test(path)) event.respondWith(mutation(request, url));
  } else if (offlineJsonPath(path) || offlineMediaPath(path)) {
    const failed = () => offlineError("Локальная копия не открылась. Подключитесь для повторного сохранения данных.");
    event.respondWith(api(request, url, (work) => event.waitUntil(work)).catch(failed));
  } else if (olderWindows.has(clientId) && request.mode !== "navigate") {
    const find = async () => (await olderWindows.read(path).catch(unheard)) ?? fetch(request);
    event.respondWith(find());
  } else if (heavy.has(path)) event.respondWith(heavy.read(path).catch(() => fetch(request)));
  else if (offlineShellPath(path) || path in shellHashes) event.respondWith(answerShell(request, url));
});

/* ---------- Messages of the pages, and the platform's call to send ---------- */

async function sendWaiting(): Promise<void> {
  await background.run();
  await tellPages({ type: "quilba-queue-sync" }).catch(unheard);
}

self.addEventListener("message", (event) => {
  if (handleShellActivation(event, { origin, skipWaiting: () => self.skipWaiting(), clients: self.clients })) return;
  const { data, source, ports } = event;
  // the page that has posted it may be gone by now, and have no address any more
  const taken = entrusted.take(data);
  if (taken) event.waitUntil(taken.then((isToSend) => (isToSend ? sendWaiting() : undefined)));
  if (!isRecord(data) || data.type !== "quilba-release-version" || !source) return;
  if (new URL(source.url).origin !== origin) return;
  ports[0]?.postMessage({ version, versionCode });
  // a page sends this when it starts: it may have been the last window with an older release
  event.waitUntil(cleanUpLate().catch(unheard));
});

self.addEventListener("sync", (event) => {
  if (event.tag === MESSAGE_SYNC_TAG) event.waitUntil(sendWaiting());
});

/* ---------- Notifications ---------- */

self.addEventListener("push", (event) => {
  const notification = personalNotification(readPush(event.data), "Откройте QUILBA");
  event.waitUntil(self.registration.showNotification("QUILBA", notification));
});

self.addEventListener("notificationclick", (event) => {
  const { notification } = event;
  notification.close();
  event.waitUntil(openWebPushNotification(self.clients, origin, notification.data?.target));
});
