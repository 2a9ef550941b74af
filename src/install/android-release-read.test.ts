/*
 * Checks how a release is read, with a function in place of the network. It answers GET with a
 * descriptor and HEAD with the package's headers, so a case can spoil one of them while the other
 * stays good. The cases follow the order of the reading: first the descriptor, then the package,
 * and at the end a caller that stops and an answer that never comes.
 */
import { expect, test } from "vitest";
import { readAndroidRelease } from "./android-release-read";

/**
 * Passes every check; the size of 5 has to agree with the content-length that the server below
 * gives by default.
 */
const release = { url: "/quilba-3.1.apk", version: "3.1", versionCode: 342, size: 5, sha256: "a".repeat(64) };

/** A server with this descriptor, and this answer to the question for the package. */
const server =
  (descriptor: unknown, file = new Response(null, { headers: { "content-length": "5" } })) =>
  async ({ method, url }: Request) =>
    method === "HEAD" && url.endsWith("/quilba-3.1.apk") ? file : Response.json(descriptor);

const unconfirmed = "Не удалось подтвердить данные сборки";

test.each<[string, object]>([
  ["as it should be", {}],
  ["a code in digits", { versionCode: "305" }],
  ["the longest name", { version: "3".repeat(40) }],
])("%s: the release comes as the server sent it", async (_, change) => {
  // The extra field "channel" and a code in digits must come through unchanged: the reader checks
  // the descriptor but converts nothing.
  const sent = { channel: "beta", ...release, ...change };
  expect(await readAndroidRelease({ fetcher: server(sent) })).toEqual(sent);
});

// Each changed release differs in one field, so only that field can cause the refusal. The code
// 2147483648 is one above the limit. "+305" would pass as a number but not as plain digits, and
// [305] turns into "305" as a string, so the check of the type has to come first.
test.each<[string, unknown]>([
  ["nothing", null],
  ["no name between hyphen and ending", { ...release, url: "/quilba-.apk" }],
  ["capitals in the path", { ...release, url: "/quilba-3.1.APK" }],
  ["another folder", { ...release, url: "/downloads/quilba-3.1.apk" }],
  ["another host", { ...release, url: "https://elsewhere.example/quilba-3.1.apk" }],
  ["a query", { ...release, url: "/quilba-3.1.apk?from=mail" }],
  ["no code", { ...release, versionCode: 0 }],
  ["a code that Android doesn't know", { ...release, versionCode: 2_147_483_648 }],
  ["half a code", { ...release, versionCode: 305.5 }],
  ["a code with a sign", { ...release, versionCode: "+305" }],
  ["a code in a list", { ...release, versionCode: [305] }],
  ["a size in digits", { ...release, size: "5" }],
  ["no size", { ...release, size: 0 }],
  ["a digest in capitals", { ...release, sha256: "A".repeat(64) }],
  ["no name", { ...release, version: "" }],
  ["a name that is too long", { ...release, version: "3".repeat(41) }],
])("%s is no release", async (_, descriptor) => {
  await expect(readAndroidRelease({ fetcher: server(descriptor) })).rejects.toThrow(unconfirmed);
});

test("a server without a package has nothing to offer, and nothing has failed", async () => {
  const answer = (status: number) => async () => Response.json({ error: "" }, { status });
  expect(await readAndroidRelease({ fetcher: answer(404) })).toBeNull();
  // A 204 has no body, so it must be recognised before anything tries to parse JSON.
  expect(await readAndroidRelease({ fetcher: async () => new Response(null, { status: 204 }) })).toBeNull();
  await expect(readAndroidRelease({ fetcher: answer(502) })).rejects.toThrow("Не удалось проверить данные сборки");
});

const otherFile = "Не удалось подтвердить файл APK";
// A missing length is accepted, but "0" is compared with 5 and refused. The page gives no length,
// so its type alone gives it away, whatever the case of the letters.
test.each<[string, Response, string | null]>([
  ["a size that nobody tells", new Response(null), null],
  ["another size", new Response(null, { headers: { "content-length": "0" } }), otherFile],
  ["a page", new Response(null, { headers: { "content-type": "TEXT/HTML; charset=utf-8" } }), otherFile],
  ["nothing there", new Response(null, { status: 404 }), "Сервер пока не подтвердил доступность APK"],
])("the package itself: %s", async (_, file, refusal) => {
  const read = readAndroidRelease({ fetcher: server(release, file) });
  if (refusal) await expect(read).rejects.toThrow(refusal);
  else expect(await read).toEqual(release);
});

test("a caller that goes on stops the question for the package, too", async () => {
  const caller = new AbortController();
  const fetcher = async (request: Request) => {
    if (request.method === "GET") return Response.json(release);
    caller.abort();
    // Never settles: the rejection has to come from the signal and not from the fetcher.
    return new Promise<Response>(() => {});
  };
  await expect(readAndroidRelease({ fetcher, signal: caller.signal })).rejects.toMatchObject({ name: "AbortError" });
});

test("each question has its own time", async () => {
  // The descriptor arrives at once, so the TimeoutError can only belong to the HEAD request.
  const fetcher = (request: Request) =>
    request.method === "GET" ? Promise.resolve(Response.json(release)) : new Promise<Response>(() => {});
  await expect(readAndroidRelease({ fetcher, timeoutMs: 50 })).rejects.toMatchObject({ name: "TimeoutError" });
});
