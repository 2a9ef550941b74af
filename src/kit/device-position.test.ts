/*
 * Follows a pretended device through its first report, a second follower, a lost signal and the
 * end of following, and asks for the position in between. The followers share one set in the
 * module that decides how old a position may be, so the order of the steps matters, and both have
 * to be stopped to leave that set empty.
 */
import { expect, test } from "vitest";
import { currentPosition, followPosition } from "./device-position";

/** A device that lies still: it reports its place once, and after that only answers who takes an old one. */
function pretendStillDevice() {
  const place = { coords: { latitude: 55, longitude: 49 } } as GeolocationPosition;
  const late = { code: 3 } as GeolocationPositionError;
  const watches: { tell: PositionCallback; fail: PositionErrorCallback }[] = [];
  // An unlimited age is the sign that some watch has a position. With the 10 seconds of `wishes`
  // the device refuses.
  const answer = (give: PositionCallback, refuse: PositionErrorCallback, { maximumAge = 0 }: PositionOptions) =>
    maximumAge === Number.POSITIVE_INFINITY ? give(place) : refuse(late);
  return {
    reportFirst: () => watches[0]?.tell(place),
    loseSignal: () => watches[0]?.fail(late),
    getCurrentPosition: answer as Geolocation["getCurrentPosition"],
    watchPosition(give: PositionCallback, refuse: PositionErrorCallback, options: PositionOptions) {
      if (watches.push({ tell: give, fail: refuse }) > 1) answer(give, refuse, options);
      return watches.length;
    },
    clearWatch: () => undefined,
  } as unknown as Geolocation & { reportFirst(): void; loseSignal(): void };
}

const wishes = { missing: "нет", failed: "не найдено", maximumAge: 10_000 };

test("who stands still is found as long as his place is being followed, and only then", async () => {
  const device = pretendStillDevice();
  const find = () =>
    currentPosition(wishes, device).then(
      ({ coords }) => coords.latitude,
      (error: Error) => error.message,
    );
  const heard: unknown[] = [];
  const follow = () =>
    followPosition(
      wishes,
      ({ coords }) => heard.push(coords.latitude),
      (text) => heard.push(text),
      device,
    );

  const stop = follow();
  // Following alone isn't enough: until the first report no watch is informed, and the age stays
  // limited.
  expect(await find()).toBe("не найдено");
  device.reportFirst();
  expect(await find()).toBe(55);
  const stopSecond = follow();
  // The second watch begins with an unlimited age, so it hears 55 at once, without a new report.
  expect(heard).toEqual([55, 55]);
  stopSecond();
  // Stopping the second watch left the first one informed. Losing the signal takes that away too,
  // and the next question fails.
  device.loseSignal();
  expect(await find()).toBe("не найдено");
  // The watch is informed again by this report, so the failure below can only come from `stop`.
  device.reportFirst();
  stop();
  expect(await find()).toBe("не найдено");
});
