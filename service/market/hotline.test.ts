/*
 * Follows the sample offers through a day on the hotline, from being placed to running out and
 * being placed again, with the service's clock moved by hand.
 */
import { expect, test } from "vitest";
import { hotlinePlacementAt } from "../../src/market/hotline-policy";
import { addSamples } from "../samples/samples";
import { openTestService } from "../test-service";
import { placeSamples } from "./hotline";

test("for a day after each start the hot line shows the sample offers, to who may see them", async () => {
  const { service, clock, person } = openTestService();
  addSamples(service);
  placeSamples(service);
  const vera = person("Вера");
  const read = async () => (await vera.get("/api/listings/hotline")).body as unknown[];
  const placements = await read();
  // Steps through 30 moments 10 seconds apart, five minutes in all. The six samples stand five
  // slots apart, at 0, 5, 10 and so on to 25, so six moments have a title and the others are
  // empty.
  const onAir = Array.from(
    { length: 30 },
    (_, slot) => hotlinePlacementAt(placements, clock.now + slot * 10_000)?.title,
  );
  expect(onAir.filter(Boolean)).toHaveLength(6);

  // Blocking one seller removes her offer for this reader only when read; the placement stays in
  // the table.
  await vera.post("/api/privacy", { kind: "blocks", peer: "sample-anna", active: true });
  expect(await read()).toHaveLength(5);
  // 86,400,000 ms are 24 hours: at exactly that moment the placements are over.
  clock.now += 86_400_000;
  expect(await read()).toEqual([]);
  placeSamples(service);
  // Five again, not six, as the block outlasts the new placement.
  expect(await read()).toHaveLength(5);
});
