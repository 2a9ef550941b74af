/*
 * Tests the outbox on its own, without a form or a server: the slot of the movement on its way,
 * the draft beside it, and the count of organisations with something unsent. Several outboxes over
 * stores from `openDevice` play several windows of one device. The `epoch` that `prepare` or
 * `draft` gives is handed on to the later writes, which is how a change of account is noticed.
 */
import { expect, test } from "vitest";
import { useDevice } from "../store/store-testing";
import { createStockOutbox, createUnconfirmedMovements } from "./stock-outbox";

const openDevice = useDevice();

/**
 * The spaces around the reason are deliberate: `readMovement` trims them, so this and the bare
 * "Брак" count as the same movement.
 */
const paint = { item: "paint", action: "writeoff", quantity: 1.5, reason: " Брак " };
const shortage = "stock_insufficient";
const wrong = "Проверьте позицию, количество и причину движения";

test("a movement keeps its id until the server has answered for it, in every window", async () => {
  const [outbox, other] = [createStockOutbox({ store: openDevice() }), createStockOutbox({ store: openDevice() })];
  const first = await outbox.prepare("anna", "salon", paint);
  expect(first.body.reason).toBe("Брак");
  expect(await other.prepare("anna", "salon", { ...paint, reason: "Брак" })).toEqual(first);
  await expect(other.prepare("anna", "salon", { ...paint, quantity: 2 })).rejects.toThrow("Сначала повторите");
  expect((await other.prepare("anna", "other", paint)).id).not.toBe(first.id);

  // Counts organisations, not windows: "salon" and "other" each have one pending movement.
  expect(await createUnconfirmedMovements(openDevice()).count("anna")).toBe(2);

  const { id, epoch } = first;
  // Without the code for a shortage the movement may have been applied, so it has to stay pending.
  expect(await outbox.rejected("anna", "salon", id, epoch, "")).toBe(false);
  expect(await outbox.rejected("anna", "salon", "another", epoch, shortage)).toBe(false);
  expect(await outbox.acknowledge("anna", "salon", "another", epoch)).toBe(false);
  expect((await outbox.read("anna", "salon"))?.status).toBe("pending");
  // The second window changes nothing, yet gets true: what counts is that the slot now holds this
  // id as acknowledged.
  for (const one of [outbox, other]) expect(await one.acknowledge("anna", "salon", id, epoch)).toBe(true);
  // A refusal that comes after the confirmation finds no pending entry and leaves the slot as it
  // is.
  expect([await outbox.read("anna", "salon"), await outbox.rejected("anna", "salon", id, epoch, shortage)]).toEqual([
    null,
    false,
  ]);

  expect(await createUnconfirmedMovements(openDevice()).count("anna")).toBe(1);

  const second = await outbox.prepare("anna", "salon", paint);
  expect(second.id).not.toBe(id);
  for (const one of [outbox, other]) expect(await one.rejected("anna", "salon", second.id, epoch, shortage)).toBe(true);
  expect(await outbox.read("anna", "salon")).toMatchObject({ status: "rejected", body: { quantity: 1.5 } });
  // A refused entry doesn't block the slot. Even an identical movement replaces it under a new id,
  // while a pending one would have kept its own.
  expect((await outbox.prepare("anna", "salon", paint)).id).not.toBe(second.id);
});

test("only what the stock can count is stored", async () => {
  const outbox = createStockOutbox({ store: openDevice() });
  // Zero and less, more than three decimals, just over a million, and text that isn't a number.
  // The accepted ends, 0.001 and 1,000,000, are tried below.
  const broken: object[] = [0, -1, 0.0001, 1.2345, 1_000_000.001, "много"].map((quantity) => ({ ...paint, quantity }));
  broken.push(
    { ...paint, reason: "  " },
    { ...paint, reason: "я".repeat(501) },
    { ...paint, item: "" },
    { ...paint, action: "gift" },
  );
  for (const body of broken) await expect(outbox.prepare("anna", "salon", body)).rejects.toThrow(wrong);
  // The body is checked before the store is touched, so a refused movement leaves no trace.
  expect(await openDevice().listSnapshots("anna", "")).toEqual([]);
  for (const quantity of [0.001, 1_000_000])
    expect((await outbox.prepare("anna", String(quantity), { ...paint, quantity })).body.quantity).toBe(quantity);
  await expect(outbox.prepare("anna", "я".repeat(201), paint)).rejects.toThrow("Выберите организацию");
});

test("a draft that was typed later outlives the one that was sent", async () => {
  const outbox = createStockOutbox({ store: openDevice() });
  const { epoch } = await outbox.draft("anna", "salon");
  // A draft is kept exactly as typed: "1," isn't a number yet and the reason isn't trimmed, though
  // `prepare` would refuse such a quantity.
  const body = { item: "paint", action: "receipt", quantity: "1,", reason: " Нак" };
  expect(await outbox.saveDraft("anna", "salon", body, "r1", epoch)).toBe(true);
  expect(await outbox.saveDraft("anna", "salon", { ...body, reason: "Накладная" }, "r2", epoch)).toBe(true);
  // "r1" was replaced by "r2", so clearing the sent text must not take the newer one with it.
  expect(await outbox.clearDraft("anna", "salon", "r1", epoch)).toBe(false);
  expect((await outbox.draft("anna", "salon")).value).toEqual({
    body: { ...body, reason: "Накладная" },
    revision: "r2",
  });
  expect(await outbox.clearDraft("anna", "salon", "r2", epoch)).toBe(true);
  // A mark stays in place of the text, so that another window holding "r2" can tell that it has
  // been sent.
  expect((await outbox.draft("anna", "salon")).value).toEqual({ revision: "r2", cleared: true });
  // One character over the 40 that `longest` allows for a quantity.
  const long = outbox.saveDraft("anna", "salon", { ...body, quantity: "1".repeat(41) }, "r3", epoch);
  await expect(long).rejects.toThrow("Черновик слишком длинный");
});

test("nothing is written for an account that has gone", async () => {
  const outbox = createStockOutbox({ store: openDevice() });
  const { id, epoch } = await outbox.prepare("anna", "salon", paint);
  await expect(outbox.prepare("boris", "salon", paint)).rejects.toThrow("Аккаунт изменился");
  const late = createStockOutbox({
    // the account changes while the movement is on its way to the device
    store: {
      ...openDevice(),
      updateSnapshot: async (...write) => {
        // The switch falls between the owner check in `prepare` and the write. The write still
        // names the old epoch, gets no entry back, and `prepare` fails before anything could be
        // sent.
        await openDevice().activateOfflineOwner("boris", undefined, true);
        return openDevice().updateSnapshot(...write);
      },
    },
  });
  await expect(late.prepare("anna", "other", paint)).rejects.toThrow("Отправка отменена");
  // A late answer for the former account gives false rather than an error, while asking for its
  // draft throws.
  expect(await outbox.acknowledge("anna", "salon", id, epoch)).toBe(false);
  await expect(outbox.draft("anna", "salon")).rejects.toThrow("Аккаунт изменился");
});
