/*
 * Checks what a page learns about an upload while it runs and when it ends. The first test loads
 * the bundled request function alone into a plain page, with routes that play a foreign page, a
 * broken line and silence, and compares the outcomes in the order they were produced. The second
 * sends a piece with a bare XMLHttpRequest over a slowed line and counts the progress it hears
 * while a service worker is installed.
 */
import { createHash } from "node:crypto";
import type { uploadProgressRequest } from "../src/outbox/upload-progress-request";
import { bundleModule } from "./module-page";
import { expect, openApp, test, untilInstalled } from "./service";

/**
 * Only the type is imported above; the code itself is loaded inside the browser, where the import
 * has no type of its own.
 */
type Module = { uploadProgressRequest: typeof uploadProgressRequest };

test("an upload tells how far it is, and each end of it has its own sentence", async ({ page, context, service }) => {
  const owner = await service.signIn(context, "Анна");
  const code = await bundleModule("src/outbox/upload-progress-request.ts");
  await page.route("**/upload-alone.js", (route) => route.fulfill({ contentType: "text/javascript", body: code }));
  // Neither answers nor aborts, so the request hangs until the caller's time limit or signal ends
  // it.
  await page.route("**/silent", () => undefined);
  await page.route("**/broken", (route) => route.abort());
  // A reply with status 200 that isn't the service's JSON, as a network with a login page gives.
  // It mustn't pass for a finished upload.
  await page.route("**/page", (route) => route.fulfill({ contentType: "text/html", body: "<p>Вход в сеть кафе</p>" }));
  // Any page of the service's own origin will do, as the addresses below are relative to it.
  await page.goto(`${service.address}/legal.html`);

  const [reply, ...failures] = await page.evaluate(async (account) => {
    const address = "/upload-alone.js";
    const { uploadProgressRequest: upload } = (await import(address)) as Module;
    const body = new Blob([new Uint8Array(3_000_000)], { type: "image/png" });
    const sent: number[] = [];
    const { ok, status, json } = await upload("/api/upload", {
      body,
      headers: { "x-quilba-account": account, "x-quilba-upload-id": "photo-1", "x-file-name": "a.png" },
      onProgress({ loaded, total }) {
        sent.push(loaded / total);
        // A listener that fails mustn't stop the upload: the reply still has to be 200, and the
        // last share noted 3000000 / 3000000 = 1.
        throw new Error("the screen has gone");
      },
    });
    // A refusal by the service is an answer, so it resolves with ok false. The other failures
    // reject, and catch(String) turns them into their sentences.
    const refusal = await upload("/api/upload", { body, headers: { "x-quilba-account": "somebody" } });
    const failure = (path: string, more: object) => upload(path, { body: "a", ...more }).catch(String);
    const stopped = new AbortController();
    setTimeout(() => stopped.abort(), 50);
    return [
      { ok, status, sent: sent.at(-1), reply: await json(), refused: !refusal.ok && refusal.status },
      await failure("/page", {}),
      await failure("/broken", {}),
      await failure("/silent", { timeoutMs: 50 }),
      await failure("/silent", { signal: stopped.signal }),
      await failure("/silent", { signal: AbortSignal.abort() }),
    ];
  }, owner);

  expect(reply).toMatchObject({ ok: true, status: 200, sent: 1, reply: { id: expect.any(String) } });
  // If the service had accepted the foreign account, refused would be false, which fails here too.
  expect((reply as { refused: number }).refused).toBeGreaterThanOrEqual(400);
  expect(failures).toEqual([
    "Error: Нет подтверждения загрузки. Файл остаётся выбранным.",
    "Error: Соединение прервалось. Подтверждение загрузки не получено.",
    "Error: Загрузка превысила время ожидания. Проверьте подключение и повторите.",
    "Error: Загрузка остановлена. Файл остаётся выбранным.",
    "Error: Загрузка остановлена. Файл остаётся выбранным.",
  ]);
});

test("on a slow line the page hears that a piece moves, though a service worker stands beside", async ({
  page,
  context,
  service,
}) => {
  await service.signIn(context, "Анна");
  await openApp(page, service);
  await untilInstalled(page);
  const line = await context.newCDPSession(page);
  // Throughput is in bytes per second and -1 means no limit. The piece of 1024 * 1024 bytes thus
  // takes about two seconds, long enough for several progress events.
  const speed = { latency: 0, downloadThroughput: -1, uploadThroughput: 512 * 1024 };
  await line.send("Network.emulateNetworkConditions", { offline: false, ...speed });
  const size = 1024 * 1024;
  // The page builds the same zero bytes from size. As one piece holds the whole file, this hash
  // serves both the file and the piece.
  const sha256 = createHash("sha256").update(new Uint8Array(size)).digest("hex");
  const form = { requestId: "upload-0123456789", filename: "a", mime: "b", size, sha256 };
  const { offset, moves } = await page.evaluate(async (file) => {
    const headers = { "content-type": "application/json" };
    const opened = await fetch("/api/upload-staging", { method: "POST", headers, body: JSON.stringify(file) });
    const request = new XMLHttpRequest();
    // A set, so that events repeating the same number of bytes don't count as movement.
    const seen = new Set<number>();
    request.upload.onprogress = ({ loaded }) => seen.add(loaded);
    request.open("POST", `/api/upload-staging/chunk?id=${(await opened.json()).id}`);
    request.setRequestHeader("x-quilba-upload-offset", "0");
    request.setRequestHeader("x-quilba-chunk-sha256", file.sha256);
    request.send(new Blob([new Uint8Array(file.size)]));
    // loadend comes after a failure as well, so the test can't hang here; an empty reply then
    // fails in JSON.parse.
    await new Promise((done) => request.addEventListener("loadend", done));
    return { ...JSON.parse(request.responseText), moves: seen.size };
  }, form);
  expect(offset).toBe(size);
  // Hearing just a start and an end would give two values at most.
  expect(moves).toBeGreaterThan(3);
});
