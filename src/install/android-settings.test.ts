/*
 * Checks the decisions about updating the installed app: whether a release is newer, which build
 * is installed, and which operation of the shell is called. The shells are plain objects with
 * chosen operations that record their calls. A test can therefore compare both the result and the
 * exact calls, and show that a refusal came before the shell was asked to do anything.
 */
import { afterEach, expect, test } from "vitest";
import {
  androidUpdateAction,
  type InstalledAndroidBuild,
  installedAndroidRelease,
  isNativeDemo,
  newerAndroidRelease,
} from "./android-settings";

const sha256 = "a".repeat(64);
const release = { url: "/quilba-3.1.apk", sha256, version: "3.1", versionCode: 305 };
const broken = () => {
  throw new Error("Java exception was raised during method invocation");
};

// The check for calls and recordings looks at the document, so markup left behind would make later
// updates refuse.
afterEach(() => {
  document.body.replaceChildren();
});

// Two numbers outweigh the names: 305 is above 300, though "3.1" is below "3.9". A code in digits
// is no number here, so "3.1" meets "3.1" and nothing is newer. Missing places count as 0, which
// puts 3.0.1 above 3.0 and makes 3.0 equal to 3.0.0. An unreadable offered name is never newer,
// while any readable one beats an unknown installed name.
test.each<[string, object, InstalledAndroidBuild | string, boolean]>([
  ["an older code", release, { code: 300, version: "3.9" }, true],
  ["the same code", release, { code: 305, version: "3.0" }, false],
  ["a code in digits leaves it to the names", { ...release, versionCode: "305" }, { code: 300, version: "3.1" }, false],
  ["a third number", { ...release, version: "3.0.1", versionCode: undefined }, "3.0", true],
  ["a third number that is nothing", { ...release, version: "3.0" }, "3.0.0", false],
  ["an older name", { ...release, version: "2.9" }, "3.0", false],
  ["a word after the name", { ...release, version: "3.1 бета" }, "3.0", true],
  ["a word in the name", { ...release, version: "3.1-beta" }, "3.0", false],
  ["an unknown name", release, "", true],
  ["a number that no version has", { ...release, version: "2147483648" }, "", false],
  ["another file", { ...release, url: "/photo.jpg" }, "", false],
  ["no digest", { ...release, sha256: "" }, "", false],
])("newer or not: %s", (_, offered, installed, isNewer) => {
  expect(newerAndroidRelease(offered, installed)).toBe(isNewer);
});

// The status goes first, so its "3.1" wins over the "3.0" of the version call. A code of 0 is
// none, and the separate "300" is read as a number instead. The first demo gets 300 from its
// reason and its name together.
test.each<[string, QuilbaDevice, InstalledAndroidBuild]>([
  [
    "the status tells all",
    {
      appUpdateStatus: () => '{"installedCode":305,"installedVersion":"3.1","completedCode":305}',
      version: () => "3.0",
    },
    { code: 305, version: "3.1", completedCode: 305 },
  ],
  [
    "a status without a code",
    { appUpdateStatus: () => '{"installedCode":0}', version: () => "3.0", versionCode: () => "300" },
    { code: 300, version: "3.0" },
  ],
  [
    "the first demo",
    { appUpdateStatus: () => '{"reason":"demo-manual-only"}', version: () => "3.0" },
    { code: 300, version: "3.0" },
  ],
  ["a status that is no JSON", { appUpdateStatus: () => "<html>", version: () => "3.0" }, { version: "3.0" }],
  [
    "a shell that fails at everything",
    { appUpdateStatus: broken, version: broken, versionCode: broken },
    { version: "" },
  ],
])("the installed build: %s", (_, device, build) => {
  expect(installedAndroidRelease(device)).toEqual(build);
});

test("the demo names itself in a word of its own", () => {
  const isDemo = (userAgent: string) => isNativeDemo({ navigator: { userAgent } });
  expect(["Android QUILBADemo/3.0", "QUILBADemo/3 x"].map(isDemo)).toEqual([true, true]);
  // The word needs a space or an end of the string on both sides and a digit after the slash:
  // "notQUILBADemo" fails in front, "-x" behind, and the last has no number.
  expect(["Android notQUILBADemo/3.0", "QUILBADemo/3.0-x", "QUILBADemo/"].map(isDemo)).toEqual([false, false, false]);
});

/** A shell with these operations, and what it was asked. */
function shellWith(operations: (keyof QuilbaDevice)[], status: object = {}, answer: unknown = true) {
  const asked: unknown[][] = [];
  const members = operations.map((name) => [
    name,
    (...details: unknown[]) => {
      asked.push([name, ...details]);
      return answer;
    },
  ]);
  // The status stands outside the recorded members, so reading it leaves no trace in the list of
  // calls.
  const device: QuilbaDevice = { ...Object.fromEntries(members), appUpdateStatus: () => JSON.stringify(status) };
  return { device, asked };
}

/**
 * The third operation is needed although a staged update never calls it: without it or
 * installAppUpdate the shell counts as having no installer.
 */
const staged: (keyof QuilbaDevice)[] = ["prepareAppUpdate", "installPreparedAppUpdate", "openAppUpdate"];
/**
 * Installing needs all three: the flag, the same path and the same digest. With another digest the
 * shell is told to fetch again.
 */
const waiting = { ready: true, path: release.url, sha256 };

test.each<[string, (keyof QuilbaDevice)[], object, unknown[][]]>([
  ["the first shell has no installer", [], {}, []],
  ["nor has one that only knows the two steps", staged.slice(0, 2), {}, []],
  ["nor the demo", staged, { reason: "demo-manual-only" }, []],
  ["an older one takes the path", ["openAppUpdate"], {}, [["openAppUpdate", release.url]]],
  [
    "the next one checks the digest",
    ["installAppUpdate", "openAppUpdate"],
    {},
    [["installAppUpdate", release.url, sha256]],
  ],
  ["a staged one fetches and checks first", staged, {}, [["prepareAppUpdate", release.url, sha256]]],
  ["and installs what it has checked", staged, waiting, [["installPreparedAppUpdate", release.url, sha256]]],
  [
    "but never another package",
    staged,
    { ...waiting, sha256: "b".repeat(64) },
    [["prepareAppUpdate", release.url, sha256]],
  ],
])("an update by the shell: %s", (_, operations, status, expected) => {
  const { device, asked } = shellWith(operations, status);
  // The result must be true exactly when a call is expected, so an empty list also stands for
  // false.
  expect(androidUpdateAction(release.url, device, sha256)).toBe(expected.length > 0);
  expect(asked).toEqual(expected);
});

// The path is checked before the digest. The last row passes both, but a staged step counts as
// begun only on the value true, not on the word "true".
test.each<[string, string, unknown, unknown, string]>([
  ["another path", "/photo.jpg", sha256, true, "Неверная ссылка обновления"],
  ["no digest", release.url, undefined, true, "Нет контрольной суммы обновления"],
  ["a word for yes", release.url, sha256, "true", "Действие не началось. Повторите проверку обновления."],
])("%s begins no update", (_, path, digest, answer, refusal) => {
  expect(() => androidUpdateAction(path, shellWith(staged, {}, answer).device, digest)).toThrow(refusal);
});

test.each([
  ["a recording", '<button data-recording="1"></button>'],
  ["a call", "<dialog open><video data-remote></video></dialog>"],
  ["a call behind another screen", "<button data-resume-call></button>"],
])("no update ends %s", (_, markup) => {
  document.body.innerHTML = markup;
  const { device, asked } = shellWith(staged);
  expect(() => androidUpdateAction(release.url, device, sha256)).toThrow("Завершите звонок или запись");
  // The shell would have taken the update, so an empty list proves that the refusal comes before
  // any step.
  expect(asked).toEqual([]);
});
