import { withDeadline } from "../kit/deadline";
import { reportFault } from "../kit/faults";
import { bytesDigest } from "../kit/text-digest";
import { networkRead } from "./network-read";
import type { Shell } from "./packed-shell";
import { copyReply } from "./shell-copy";

export interface ShellReadOptions {
  request: Request;
  url: URL;
  cache?: Shell;
  openCache?: () => Promise<Shell>;
  /** The name of the saved copy. */
  key: string;
  fetcher?: (request: Request) => Promise<Response>;
  /** The digest of the file in the installed release; absent for pages that the server makes itself. */
  digest?: string;
  /**
   * Answers whether the saved copy is better than the file that the native shell gives from its package. Absent outside
   * that shell.
   */
  preferNative?: (headers: Headers) => boolean;
  /** Called when the saved copy is shown because the network gave nothing. */
  onOffline?: () => unknown;
  cachedTimeoutMs?: number;
  coldTimeoutMs?: number;
  writeTimeoutMs?: number;
  cacheOpenTimeoutMs?: number;
  cacheReadTimeoutMs?: number;
  notifyTimeoutMs?: number;
}

/** The result of a step; undefined when it fails or takes too long, since the page doesn't wait for it. */
async function within<Result>(ms: number, step: () => Result | Promise<Result>): Promise<Result | undefined> {
  try {
    return await withDeadline(
      ms,
      async () => step(),
      () => new Error("too late"),
    );
  } catch (error) {
    reportFault(error);
    return undefined;
  }
}

const offlinePage = () =>
  new Response(
    `<!doctype html><html lang="ru"><meta charset="utf-8"><meta name="viewport" content="width=device-width">
<title>QUILBA</title><h1>QUILBA · без связи</h1>
<p>На устройстве ещё нет сохранённого экрана. Подключитесь для загрузки.</p><a href="/">Повторить</a></html>`,
    { status: 503, headers: { "content-type": "text/html;charset=utf-8", "cache-control": "no-store" } },
  );

/**
 * Answers a file of the shell. What the installed release has brought comes from the cache at once; anything else from
 * the network while it is quick, else from the cache, else there is a page that says so.
 */
export async function readShell({
  request,
  url,
  cache: opened,
  openCache,
  key,
  fetcher,
  digest,
  preferNative,
  onOffline = () => undefined,
  cachedTimeoutMs = 800,
  coldTimeoutMs = 8000,
  writeTimeoutMs = 250,
  cacheOpenTimeoutMs = 250,
  cacheReadTimeoutMs = 250,
  notifyTimeoutMs = 100,
}: ShellReadOptions): Promise<Response> {
  const opening = (async () => opened ?? openCache?.())();
  const searching = opening.then(async (all) => (await all?.match(key)) ?? all?.match(url.pathname));
  const cache = await within(cacheOpenTimeoutMs, () => opening);
  const saved = await within(cacheReadTimeoutMs, () => searching);
  /** Waits longer for the saved copy, which a busy phone may find late. Used only when the network gives nothing. */
  const findLate = async () => saved ?? (await within(coldTimeoutMs, () => searching));
  // The network could only give the same bytes, or those of a release that does not fit the files that are here.
  if (saved && digest !== undefined && !preferNative) return saved;

  /**
   * Whether the server has sent a signed-in user from a sign-in page to the app. The app page must not be saved under
   * that name.
   */
  const isSentToApp = ({ ok, redirected }: Response, address: URL) =>
    ok &&
    redirected &&
    request.mode === "navigate" &&
    (url.pathname === "/login" || url.pathname === "/account") &&
    address.origin === url.origin &&
    address.pathname === "/" &&
    !address.search;

  async function take(response: Response): Promise<{ answer: Response; body?: ArrayBuffer }> {
    const address = response.url ? new URL(response.url) : url;
    if (isSentToApp(response, address)) {
      await response.body?.cancel();
      return { answer: new Response(null, { status: 302, headers: { location: "/", "cache-control": "no-store" } }) };
    }
    const isAsked = address.origin === url.origin && address.pathname === url.pathname;
    if (!response.ok || response.status === 206 || !isAsked) throw new Error("the file is not available");
    if (saved && response.headers.has("x-quilba-native-shell") && preferNative?.(response.headers)) {
      await response.body?.cancel();
      await within(notifyTimeoutMs, onOffline);
      return { answer: saved };
    }
    const body = await response.arrayBuffer();
    return { answer: copyReply(response, body), body };
  }

  try {
    const { answer, body } = await networkRead(
      // a navigation request leaves redirects to the browser, but `isSentToApp` has to see them
      new Request(request, { redirect: "follow" }),
      { fetcher, timeoutMs: saved ? cachedTimeoutMs : coldTimeoutMs, consume: take },
    );
    if (!body) return answer;
    const isPackaged = answer.headers.has("x-quilba-native-shell");
    const isReleased = digest === undefined || isPackaged || (await bytesDigest(body)) === digest;
    // The server has gone on to another release. Its files do not fit those that are here: until the new worker takes
    // over, the page gets all of them from one release.
    const fitting = isReleased ? undefined : await findLate();
    if (fitting) return fitting;
    const isKept = saved && digest !== undefined && !isPackaged;
    if (cache && isReleased && !isKept) await within(writeTimeoutMs, () => cache.put(key, answer.clone()));
    return answer;
  } catch (error) {
    reportFault(error);
    const late = await findLate();
    if (!late) return offlinePage();
    await within(notifyTimeoutMs, onOffline);
    return late;
  }
}
