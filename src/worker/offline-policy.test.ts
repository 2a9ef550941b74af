/*
 * Checks the rules that need neither a store nor a network: which family a path belongs to, under
 * which key its copy lies, how a saved file is given out, and what has run out. Most cases are
 * tables of input and expected result. Where time matters, now is 100.
 */
import { expect, test } from "vitest";
import {
  offlineBinaryReply,
  offlineCacheKey,
  offlineJsonPath,
  offlineMediaPath,
  offlineShellPath,
  offlineVisible,
} from "./offline-policy";

test("each path belongs to the family that answers it", () => {
  const families = { json: offlineJsonPath, media: offlineMediaPath, shell: offlineShellPath };
  // Gives all families that accept the path, so a path that two of them claim fails the test as
  // well.
  const familyOf = (path: string) =>
    Object.entries(families)
      .filter(([, test]) => test(path))
      .map(([name]) => name);
  // The file ids of 200 and 201 signs mark the longest id that is still accepted.
  const cases = {
    json: ["/api/me", "/api/rental-bookings/mine", "/api/beauty-crm/service-room", "/api/beauty-business/stock"],
    media: ["/api/chat-file", `/api/files/${"a".repeat(200)}`, "/api/avatar"],
    shell: ["/", "/app", "/login", "/live.js", "/a.mjs", "/quilba.css", "/manifest.webmanifest"],
    none: ["/api/", "/api/me/", "/api/upload", `/api/files/${"a".repeat(201)}`, "/img/a.svg", "/sw.map", "/healthz"],
  };
  // The path stands on both sides of the comparison so that a failure names it.
  for (const [family, paths] of Object.entries(cases))
    for (const path of paths) expect([path, familyOf(path)]).toEqual([path, family === "none" ? [] : [family]]);
});

// Sorted fields make the order in the address irrelevant. An empty q is dropped for a thread but
// kept for people, where it stays part of the key.
test.each([
  ["/api/thread?target=a&q=&scope=chat", "/api/thread?scope=chat&target=a"],
  ["/api/thread?target=a&q=x+y&scope=chat", "/api/thread?q=x+y&scope=chat&target=a"],
  ["/api/thread?target=a&since=7&scope=chat", "/api/thread?scope=chat&target=a"],
  ["/api/avatar?t=17", "/api/avatar"],
  ["/api/chat-file?target=a&scope=chat&message=m1&download=1", "/api/chat-file?message=m1&scope=chat&target=a"],
  ["/api/people?q=", "/api/people?q="],
  ["/app#chats", "/app"],
])("%s is kept as %s", (address, key) => {
  expect(offlineCacheKey(new URL(address, location.origin))).toBe(key);
});

// For bytes=-20 the start is max(0, 10 - 20) = 0, so the whole file comes. For bytes=-0 it is 10,
// which is not below the size, hence 416. Two ranges in one header don't match the pattern and get
// 416 too.
test.each([
  [null, 200, null, "0123456789"],
  ["bytes=0-0", 206, "bytes 0-0/10", "0"],
  ["bytes=3-100", 206, "bytes 3-9/10", "3456789"],
  ["bytes=-20", 206, "bytes 0-9/10", "0123456789"],
  ["bytes=-0", 416, "bytes */10", ""],
  ["bytes=10-", 416, "bytes */10", ""],
  ["bytes=5-2", 416, "bytes */10", ""],
  ["bytes=", 416, "bytes */10", ""],
  ["bytes=0-1,3-4", 416, "bytes */10", ""],
])("a range of %s of ten bytes answers %i", async (range, status, contentRange, body) => {
  const reply = offlineBinaryReply(new Blob(["0123456789"], { type: "audio/mpeg" }), { range });
  expect([reply.status, reply.headers.get("content-range"), await reply.text()]).toEqual([status, contentRange, body]);
});

test("only pictures, sound and video are shown in place; the name survives any sign", () => {
  const disposition = (type: string, name: string, download = false) =>
    offlineBinaryReply(new File(["x"], name, { type }), { download }).headers.get("content-disposition");
  // encodeURIComponent leaves brackets, apostrophe and asterisk as they are, so these are escaped
  // in a second step: "(" has code 40, which is 28 in hex.
  expect(disposition("image/png", "Кот (1)'*.png")).toBe(
    "inline; filename*=UTF-8''%D0%9A%D0%BE%D1%82%20%281%29%27%2A.png",
  );
  expect(disposition("image/png", "a.png", true)).toBe("attachment; filename*=UTF-8''a.png");
  // An SVG can carry scripts, so it is offered as a download although it is a picture.
  expect(disposition("image/svg+xml", "a.svg")).toMatch(/^attachment/);
  expect(disposition("text/html", "a.html")).toMatch(/^attachment/);
});

test("a page that somebody sent runs without the reader's session, as from the server", () => {
  const { headers } = offlineBinaryReply(new Blob(["<script>"], { type: "text/html" }));
  expect(headers.get("content-security-policy")).toBe("sandbox");
  expect(headers.get("x-content-type-options")).toBe("nosniff");
});

// An expiry of 100 is over and 101 is not. A lone poll becomes null, an inbox row stays and loses
// its preview, and people have no rule, so their rows come back unchanged.
test.each([
  [
    "/api/inbox",
    [{ preview: "Привет", preview_expires: 100 }],
    [{ preview: "Срок сообщения истёк", preview_expires: 100 }],
  ],
  ["/api/inbox", [{ preview: "Привет", preview_expires: 101 }], [{ preview: "Привет", preview_expires: 101 }]],
  ["/api/chat-polls", { id: "a", expires: 100 }, null],
  ["/api/posts", [{ id: "a", deleted: 1 }, { id: "b", expires: 100 }, { id: "c" }], [{ id: "c" }]],
  ["/api/events", [{ expires: 1 }, { expires: 1, chat_event_id: "a" }], [{ expires: 1 }]],
  ["/api/thread", { messages: [{ id: "a", deleted: 1 }, { expires: 100 }] }, { messages: [{ id: "a", deleted: 1 }] }],
  ["/api/people", [{ expires: 1 }], [{ expires: 1 }]],
])("a copy of %s shows nothing that has run out", (path, saved, shown) => {
  expect(offlineVisible(path, saved, 100)).toEqual(shown);
});
