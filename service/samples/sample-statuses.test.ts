/*
 * Checks that the sample statuses come back at later starts with the same media and the same
 * number of stored files, whether or not the hourly jobs ran before the start.
 */
import { expect, test } from "vitest";
import { runHourly } from "../server";
import { openTestService } from "../test-service";
import { publishSampleStatuses } from "./sample-statuses";
import { addSamples } from "./samples";

test("each start finds statuses of a day, without more files than the first one", async () => {
  const { service, clock, person } = openTestService();
  publishSampleStatuses(service);
  const vera = person("Вера");
  expect((await vera.get("/api/posts?kind=story")).body).toEqual([]);
  // Vera's account has to go first, because addSamples leaves a database with any account alone.
  service.run("delete from accounts");
  addSamples(service);
  const start = async () => {
    publishSampleStatuses(service);
    runHourly(service);
    const statuses = (await person("Вера").get("/api/posts?kind=story")).body as { media_mime: string }[];
    return [statuses.map(({ media_mime }) => media_mime).sort(), service.one("select count(*) as files from files")];
  };
  const first = await start();
  expect(first[0]).toEqual(["", "image/jpeg", "image/jpeg", "video/webm"]);
  clock.now += 2 * 86_400_000;
  expect(await start()).toEqual(first);
  clock.now += 2 * 86_400_000;
  // Here the hourly jobs meet the ended statuses before they are published again.
  runHourly(service);
  expect(await start()).toEqual(first);
});
