/*
 * Checks what a person is told when the microphone or camera stays closed, and the ways to ask
 * again: in a browser, in the Android shell, and in an older shell that can only open its
 * settings. `installShell` sets up a simulated phone, and the tests set its answer in
 * `window.phone`. The dialog is found by its data attributes and pressed like a real one. The user
 * agent and the globals of the shell are shared by all tests, so `afterEach` removes them.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { mediaPermissions } from "../../tests/native-shell/media-permissions";
import { type MediaKind, mediaDiagnostic, mediaPermissionMessage } from "./media-access";
import { permissionHelp } from "./permission-help";
import { offerMediaPermissions } from "./permission-offer";
import { openAppPermissionSettings } from "./phone-permissions";

/**
 * Only the beginnings are compared, so the rest of each message can change.
 */
const texts = {
  missing: /^Телефон не обнаружил/,
  mode: /^Устройство не поддерживает выбранный режим/,
  busy: /^Микрофон или камера сейчас недоступны/,
  granted: /^Разрешения Android уже выданы/,
  refused: /^В Android не выдано нужное разрешение/,
  unknown: /^Приложение не получило доступ/,
};

function setUserAgent(value: string): void {
  // This property on `navigator` itself hides the inherited one. It must be configurable, or a
  // later test could neither replace nor delete it.
  Object.defineProperty(navigator, "userAgent", { configurable: true, value });
}

/** A phone whose shell lacks the abilities that are left out. */
function installShell({
  version = "3.0",
  lacks = [],
}: {
  version?: string;
  lacks?: (keyof QuilbaDevice)[];
} = {}): void {
  setUserAgent(`Android QUILBANative/${version}`);
  mediaPermissions();
  // Both permissions start refused, so a test sees a grant only after it has asked or set it.
  Object.assign(window.phone.permissions, { microphone: false, camera: false });
  for (const member of lacks) delete window.QuilbaDevice?.[member];
}

const failure = (name: string) => new DOMException("no", name);
const part = (selector: string) => document.querySelector(`[data-quilba-permission] ${selector}`);
const guide = () => part("[role=status]")?.textContent;
/**
 * Looked up anew on each call, so it belongs to the dialog that is open now.
 */
const allow = () => part("[data-allow]") as HTMLButtonElement;

beforeEach(() => {
  // The last test counts the entries and expects to be asked for the first time.
  localStorage.clear();
});
afterEach(() => {
  document.querySelector<HTMLDialogElement>("[data-quilba-permission]")?.remove();
  // Deleting the test's own property brings back the real user agent of the browser.
  Reflect.deleteProperty(navigator, "userAgent");
  delete window.QuilbaDevice;
  delete window.QuilbaPlugins;
  vi.useRealTimers();
  vi.restoreAllMocks();
});

// The same phone, with microphone but without camera, gives "granted" when only the microphone is
// wanted and "refused" when both are. A state that says nothing about the camera is "unknown",
// just like no shell at all.
test.each<[MediaKind, string, object | null, keyof typeof texts]>([
  ["микрофону", "NotFoundError", null, "missing"],
  ["камере", "OverconstrainedError", null, "mode"],
  ["микрофону", "NotReadableError", { microphone: true, camera: true }, "busy"],
  ["микрофону", "NotAllowedError", { microphone: true, camera: false }, "granted"],
  ["камере и микрофону", "NotAllowedError", { microphone: true, camera: false }, "refused"],
  ["камере", "NotAllowedError", {}, "unknown"],
  ["камере", "NotAllowedError", null, "unknown"],
])("%s: %s with %j is %s", (kind, name, access, text) => {
  if (access) window.QuilbaDevice = { mediaAccessState: () => JSON.stringify(access) };
  expect(mediaPermissionMessage(kind, failure(name))).toMatch(texts[text]);
});

test("the diagnosis holds with any shell, and without one", () => {
  expect(mediaDiagnostic()).toBe(
    "QUILBA браузер · микрофон: нет ответа · камера: нет ответа · доступ внутри приложения: нет ответа",
  );
  // With both calls of the shell throwing, the version 1.17 can still be told, from the user
  // agent.
  const broken = () => {
    throw new Error("the bridge is gone");
  };
  setUserAgent("Android QUILBANative/1.17");
  window.QuilbaDevice = { version: broken, mediaAccessState: broken };
  expect(mediaDiagnostic(failure("NotAllowedError"))).toMatch(
    /^QUILBA 1\.17 · микрофон: нет ответа .* · NotAllowedError$/,
  );
  installShell();
  window.phone.permissions.microphone = true;
  expect(mediaDiagnostic()).toBe(
    "QUILBA 3.0 · микрофон: разрешён · камера: не разрешён · доступ внутри приложения: готово",
  );
});

test("a browser is asked for no more than what is needed, and let go at once", async () => {
  const ask = vi.spyOn(navigator.mediaDevices, "getUserMedia");
  const dialog = permissionHelp("камере", failure("NotAllowedError"));
  // A second call returns the open dialog, even with other arguments.
  expect(permissionHelp()).toBe(dialog);
  expect(document.querySelectorAll("[data-quilba-permission]")).toHaveLength(1);
  allow().click();
  await expect.poll(guide).toBe("Разрешение получено. Закройте окно и повторите звонок или запись.");
  expect(ask).toHaveBeenCalledExactlyOnceWith({ audio: false, video: true });
  // The stream was wanted only for the permission; if it stayed active, the camera would remain on
  // behind the dialog.
  expect(await ask.mock.results[0]?.value).toMatchObject({ active: false });

  // The second press fails once, which must replace the explanation and leave the button usable.
  ask.mockRejectedValueOnce(failure("NotReadableError"));
  allow().click();
  await expect.poll(guide).toBe("Разрешение пока не получено. Повторите действие после разрешения на телефоне.");
  expect(part("[data-explanation]")?.textContent).toMatch(texts.busy);
  expect(allow().disabled).toBe(false);
  (part("[data-close]") as HTMLElement).click();
  await expect.poll(() => dialog.isConnected).toBe(false);
});

// A phone that grants access by way of its settings ends like one that allows at once, because the
// grant is looked at before the `settings` flag. The button stays enabled in each case.
test.each<[Phone["permissions"]["answer"], string, string]>([
  ["allow", "Микрофон и камера разрешены. Закройте окно и повторите звонок.", "Разрешено"],
  ["refuse", "Разрешения не выданы. Можно повторить по этой кнопке.", "Разрешить на телефоне"],
  ["settings", "Микрофон и камера разрешены. Закройте окно и повторите звонок.", "Разрешено"],
])("a phone whose person answers %s", async (answer, words, button) => {
  installShell();
  window.phone.permissions.answer = answer;
  permissionHelp("микрофону и камере");
  allow().click();
  await expect.poll(guide).toBe(words);
  expect([allow().textContent, allow().disabled]).toEqual([button, false]);
  expect(part(".hint")?.textContent).toContain(answer === "refuse" ? "камера: не разрешён" : "камера: разрешён");
});

test("a phone that never answers can be asked again", async () => {
  installShell();
  window.phone.permissions.answer = null;
  // The clock has to be replaced before the click, or the wait would start on the real one.
  vi.useFakeTimers();
  permissionHelp("микрофону");
  allow().click();
  // One millisecond before the full minute the button is still locked; the next one ends the wait
  // and frees it.
  await vi.advanceTimersByTimeAsync(59_999);
  expect(allow().disabled).toBe(true);
  await vi.advanceTimersByTimeAsync(1);
  expect(guide()).toMatch(/^Разрешение пока не получено/);
  expect(allow().disabled).toBe(false);
});

test("an older shell can only open the settings", async () => {
  // Without this ability the dialog skips the question and goes straight to the settings.
  installShell({ version: "1.17", lacks: ["requestMediaPermissions"] });
  permissionHelp("камере и микрофону");
  allow().click();
  await expect
    .poll(guide)
    .toBe(
      "На телефоне откройте «Разрешения» и разрешите микрофон и камеру. Затем вернитесь в QUILBA и повторите звонок.",
    );
  expect(window.phone.permissions.settingsOpened).toBe(1);
});

// With no shell the answer is "browser". The plugin goes before the older call, which is used only
// once the plugin fails, hence exactly one call. When neither works, the error of the plugin
// reaches the caller.
test("the settings open by the first way that the shell has", async () => {
  expect(await openAppPermissionSettings()).toBe("browser");
  const legacy = vi.fn();
  window.QuilbaDevice = { openSettings: legacy };
  const plugin = vi.fn(async () => undefined);
  window.QuilbaPlugins = { PhoneContacts: { openSettings: plugin } };
  expect(await openAppPermissionSettings()).toBe("plugin");
  plugin.mockRejectedValue(new Error("Настройки недоступны"));
  expect([await openAppPermissionSettings(), legacy.mock.calls.length]).toEqual(["legacy", 1]);
  window.QuilbaDevice = {};
  await expect(openAppPermissionSettings()).rejects.toThrow("Настройки недоступны");
});

test("a new owner of the app is asked once, and nobody in a browser", async () => {
  await offerMediaPermissions();
  // In a browser nothing is stored either, so the one question isn't used up there.
  expect([localStorage.length, part("h2")]).toEqual([0, null]);
  installShell();
  await offerMediaPermissions();
  expect(part("h2")?.textContent).toBe("Доступ к микрофону и камере");
  // Taken away by hand, so that a dialog found afterwards could only be a second offer.
  document.querySelector("[data-quilba-permission]")?.remove();
  await offerMediaPermissions();
  expect(part("h2")).toBeNull();
});
