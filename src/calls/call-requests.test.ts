import { expect, test } from "vitest";
import type { Api } from "../app/app";
import { confirmCallAccept } from "./call-accept-recovery";
import { requestCallMedia } from "./call-media-request";
import { confirmCallReject } from "./call-reject-confirmation";
import { createCallSettingsRequest } from "./call-settings-request";
import { readIncomingCall } from "./incoming-call-check";

const never = () => new Promise<never>(() => {});
const refusal = (status: number) => Object.assign(new Error(`refused ${status}`), { status });
const offer = { type: "offer", sdp: "v=0" };
const ringing = { id: "c", callee: "me", status: "ringing", mode: "audio", offer };

/** Answers each request with the next item: an error is thrown, a function is awaited. */
function pretendApi(...answers: unknown[]) {
  const sent: string[] = [];
  const api: Api = async (path, body) => {
    sent.push(JSON.stringify([path, body]));
    const answer = answers.shift();
    if (answer instanceof Error) throw answer;
    return typeof answer === "function" ? answer() : answer;
  };
  return { api, sent };
}

const outcome = (work: Promise<unknown>) =>
  work.then(
    () => "done",
    (error: Error) => error.message,
  );

const accepted = { ...ringing, status: "active" };
test.each([
  ["silence, then a yes", [never, accepted], "done", 2],
  ["an outage, then a yes", [refusal(502), accepted], "done", 2],
  ["two outages", [refusal(502), refusal(503)], "refused 503", 2],
  ["a refusal", [refusal(403), accepted], "refused 403", 1],
  ["a yes to somebody else", [{ ...accepted, callee: "other" }], "Принятие звонка не подтверждено", 1],
])("an answer meets %s", async (_, answers, expected, requests) => {
  const { api, sent } = pretendApi(...answers);
  const options = { id: "c", owner: "me", answer: { type: "answer", sdp: "v=0" } as const, isCurrent: () => true };
  expect(await outcome(confirmCallAccept(api, { ...options, timeoutMs: 10 }))).toBe(expected);
  // however often the answer is sent, it is the same one
  expect([sent.length, new Set(sent).size]).toEqual([requests, 1]);
});

test.each([
  ["done", { ...ringing, status: "rejected" }],
  ["Отклонение не подтверждено сервером", ringing],
  ["Отклонение не подтверждено. Проверьте связь и повторите.", never],
])("declining: %s", async (expected, answer) => {
  const { api, sent } = pretendApi(answer);
  expect(await outcome(confirmCallReject(api, { id: "c", owner: "me", timeoutMs: 10 }))).toBe(expected);
  expect(sent).toHaveLength(1);
});

const gone = "Этот звонок уже завершён или принят на другом устройстве";
const changed = "Данные звонка изменились. Дождитесь нового вызова";
test.each([
  ["done", [ringing]],
  [gone, []],
  [gone, [accepted]],
  [gone, [{ ...ringing, callee: "other" }]],
  [changed, [{ ...ringing, mode: "video" }]],
  [changed, [{ ...ringing, offer: { type: "answer", sdp: "v=0" } }]],
])("before the microphone opens: %s", async (expected, items) => {
  expect(await outcome(readIncomingCall(pretendApi({ items }).api, "me", "c", "audio"))).toBe(expected);
});

test("how calls go is read once for all who ask, and never for another account", async () => {
  let owner = "me";
  const { api, sent } = pretendApi({ enabled: true }, { enabled: true });
  const read = createCallSettingsRequest({ api, getOwner: () => owner });
  expect(await Promise.all([read("me"), read("me")])).toEqual([{ enabled: true }, { enabled: true }]);
  expect(sent).toHaveLength(1);
  const late = read("me");
  owner = "other";
  expect(await outcome(late)).toBe("Аккаунт или запрос звонка изменился. Повторите действие.");
  expect(await outcome(read("me"))).toBe("Аккаунт изменился. Повторите звонок.");
});

test("a microphone that opens too late is let go at once", async () => {
  const { stream } = new MediaStreamAudioDestinationNode(new AudioContext());
  const slow = () => new Promise<MediaStream>((open) => setTimeout(open, 40, stream));
  const states = () => stream.getTracks().map((track) => track.readyState);
  expect(await requestCallMedia({ audio: true }, { getUserMedia: slow })).toBe(stream);
  expect(states()).toEqual(["live"]);
  const giveUp = new AbortController();
  const asked = requestCallMedia({ audio: true }, { getUserMedia: slow, signal: giveUp.signal });
  setTimeout(() => giveUp.abort(), 5);
  expect(await outcome(asked)).toBe("Запрос микрофона или камеры отменён");
  await expect.poll(states).toEqual(["ended"]);
});
