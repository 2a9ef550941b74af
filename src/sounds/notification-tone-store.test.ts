/*
 * Checks the tone store through several stores on one database, each standing for a window, and by
 * reading and altering its records directly. A writer passes the revision it last saw, or null for
 * none, and is refused if another write came between. The last tests cover the inspection that a
 * file passes before it is stored.
 */
import { openDB } from "idb";
import { beforeEach, expect, test } from "vitest";
import { inspectNotificationTone, type ToneCandidate } from "./notification-tone-file";
import { createNotificationToneStore } from "./notification-tone-store";
import { sineFile } from "./sound-testing";

let databaseName: string;
const openWindow = () => createNotificationToneStore({ databaseName });
const tone = (name: string, more: Partial<ToneCandidate> = {}): ToneCandidate => ({
  blob: sineFile({ name }),
  name,
  duration: 1,
  ...more,
});

beforeEach(() => {
  databaseName = crypto.randomUUID();
});

test("two windows that begin at the same time share one key, and neither overwrites the other's choice", async () => {
  const [here, there] = [openWindow(), openWindow()];
  // Both saves begin while the database is still empty, so both windows may try to create the key.
  // If each kept its own, the reads across the windows below would fail.
  const [mine] = await Promise.all([here.save("audio", tone("Дождь"), null), there.save("video", tone("Гром"), null)]);
  expect((await there.read("audio"))?.name).toBe("Дождь");
  expect((await here.read("video"))?.name).toBe("Гром");

  // `mine.revision` is still current here and is accepted. This save replaces it, so the two
  // attempts below come too late with the same value.
  await there.save("audio", tone("Ветер"), mine.revision);
  const late = "Мелодия изменена в другом окне. Откройте настройки заново.";
  await expect(here.save("audio", tone("Снег"), mine.revision)).rejects.toThrow(late);
  await expect(here.clear("audio", mine.revision)).rejects.toThrow(late);
  const kept = await here.read("audio");
  expect(kept).toMatchObject({ name: "Ветер", duration: 1 });
  expect(await kept?.blob?.arrayBuffer()).toEqual(await sineFile().arrayBuffer());

  // Clearing leaves a record without a sound but with a new revision. That is why null is refused
  // afterwards and only `cleared.revision` lets the next save through.
  const cleared = await here.clear("audio", kept?.revision ?? null);
  expect(await there.read("audio")).toEqual({ revision: cleared.revision, name: "", duration: 0, blob: null });
  await expect(there.save("audio", tone("Снег"), null)).rejects.toThrow(late);
  await there.save("audio", tone("Снег"), cleared.revision);
});

test("a sound lies sealed, and opens only in its own place and unchanged", async () => {
  const store = openWindow();
  await store.save("audio", tone("Секрет"), null);
  const database = await openDB(databaseName);
  const record = await database.get("tones", "audio");
  // Neither the name nor the RIFF mark at the start of a WAV file may be legible in what is
  // stored.
  expect(new TextDecoder().decode(record.cipher)).not.toMatch(/Секрет|RIFF/);
  // Web Crypto refuses to export such a key, so a script can use it but not read its bytes.
  expect((await database.get("config", "key")).extractable).toBe(false);

  // An unchanged record under another kind must not open, so the seal has to depend on the place
  // as well as on the content.
  await database.put("tones", record, "video");
  // `reverse` works in place, so a copy is reversed; `record` is needed intact further down.
  const changed = { ...record, cipher: record.cipher.slice().reverse() };
  await database.put("tones", changed, "message");
  for (const kind of ["video", "message"] as const)
    await expect(store.read(kind)).rejects.toThrow("Не удалось открыть сохранённую мелодию");
  // An unknown version is reported as damage, with a different message from that of a seal that
  // doesn't open.
  await database.put("tones", { ...record, version: 2 }, "audio");
  await expect(store.read("audio")).rejects.toThrow("Сохранённая мелодия повреждена");
  database.close();
});

test("a choice that was called off leaves the sound as it was", async () => {
  const store = openWindow();
  const ending = new AbortController();
  const saving = store.save("audio", tone("Дождь"), null, { signal: ending.signal });
  // Called off after the save has begun but before it is awaited. The null below means that no
  // record was written, not even a cleared one.
  ending.abort();
  await expect(saving).rejects.toThrow("Выбор мелодии отменён");
  expect(await store.read("audio")).toBeNull();
});

/**
 * The content is all zero bytes, so a file with an audio type gets past the first checks and fails
 * only when the browser tries to read it.
 */
const sized = (size: number, type = "audio/wav", name = "a.wav") => new File([new Uint8Array(size)], name, { type });
const large = 8 * 1024 * 1024;

for (const [name, file, message] of [
  ["an empty file", sized(0), "Выберите аудиофайл до 8 МБ"],
  ["a large file", sized(large + 1), "Выберите аудиофайл до 8 МБ"],
  ["a film", sized(9, "video/mp4"), "Выберите аудиофайл с устройства"],
  [
    "something else under the name of a sound",
    sized(9),
    "Этот аудиофайл не открывается на устройстве. Выберите другой.",
  ],
  ["a long sound", sineFile({ seconds: 61 }), "Выберите аудиозапись длительностью до 60 секунд"],
] as const)
  test(`${name} becomes no melody`, async () => {
    await expect(inspectNotificationTone(file)).rejects.toThrow(message);
  });

test("a sound of a minute is welcome, one without a name is not stored", async () => {
  // A name of one space passes the inspection, which looks only at its length; the store is
  // stricter.
  const file = sineFile({ seconds: 60, name: " " });
  const candidate = await inspectNotificationTone(file);
  expect(candidate).toEqual({ blob: file, name: " ", duration: 60 });
  await expect(openWindow().save("audio", candidate, null)).rejects.toThrow(
    "Выберите аудиозапись длительностью до 60 секунд",
  );
});

test("a file that doesn't answer is given up", async () => {
  // With no time allowed, the deadline comes before the metadata of a perfectly readable file.
  const reading = inspectNotificationTone(sineFile(), { timeoutMs: 0 });
  await expect(reading).rejects.toThrow("Не удалось прочитать аудиофайл. Выберите другой.");
});
