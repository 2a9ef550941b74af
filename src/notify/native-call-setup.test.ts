/*
 * Checks the setup of incoming calls against a fake phone, from the pure state function up to the
 * mounted dialog and the short request without a dialog. Tests change the fake's readings or the
 * account object, then press the dialog's main button or dispatch a window event, and read the
 * outcome from the page. Much of the work is asynchronous, so expectations poll, or wait a short
 * fixed time where they prove that nothing happens. The fake is set up anew before each test and a
 * mounted dialog is disposed after it.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { notifications, type PhoneNotifications } from "../../tests/native-shell/notifications";
import { mountNativeCallSetup } from "./native-call-setup";
import type { CallSetupOptions } from "./native-call-setup-flow";
import { nativeCallSetupState } from "./native-call-setup-state";
import { requestNativeNotificationSetup } from "./native-notification-setup";

let phone: PhoneNotifications;
let device: QuilbaDevice;
let setup: ReturnType<typeof mountNativeCallSetup> | undefined;

beforeEach(() => {
  Reflect.deleteProperty(window, "QuilbaDevice");
  notifications();
  phone = window.phone.notifications;
  device = window.QuilbaDevice ?? {};
});
afterEach(() => {
  // Disposing ends the window listeners. Otherwise an earlier mount would react to the "focus"
  // events of the next test and open its own dialog. The tests that mount nothing leave `setup`
  // undefined.
  setup?.dispose();
  setup = undefined;
});

// Each row is laid over a phone that passes its checks. The first row changes nothing and so
// proves that baseline: everything is in order except the registration.
for (const [change, step, text] of [
  [{}, "registration", "Разрешения есть. Нужно подтвердить подключение устройства к серверу. QUILBA исключён"],
  [{ fullScreenAllowed: "true" }, "unknown", "Android не подтвердил состояние полноэкранного вызова."],
  [{ fullScreenAllowed: false }, "fullscreen", "Разрешите полноэкранный входящий звонок."],
  [{ callChannelConfigured: false }, "channel", "Проверьте канал входящих звонков"],
  [{ callChannelAllowed: undefined, callChannelHighPriority: undefined }, "unknown", "Приоритет канала"],
  [{ devicePushConfigured: false }, "push-service", "В этой сборке не настроены фоновые уведомления."],
  [{ googlePlayServicesStatus: undefined }, "unknown", "Служба фоновых уведомлений не сообщила"],
  [{ googlePlayServicesStatus: 18 }, "push-service", "Служба уведомлений Google требует обновления"],
  [{ googlePlayServicesStatus: 7 }, "push-service", "Служба уведомлений Google недоступна"],
  [{ backgroundRestricted: undefined }, "unknown", "Android не сообщил состояние фоновой работы"],
  [{ backgroundRestricted: true }, "background", "Android ограничивает работу QUILBA в фоне."],
] as const) {
  // JSON.stringify drops keys whose value is undefined. The replacer writes null for them, so a
  // row such as `{ backgroundRestricted: undefined }` keeps its key in the test's name.
  test(`${JSON.stringify(change, (_, value) => value ?? null)} asks for ${step}`, () => {
    Object.assign(phone.display, change);
    expect(nativeCallSetupState(device)).toEqual({ step, text: expect.stringContaining(text) });
  });
}

// `registered: true` is passed on purpose: even a confirmed registration must not turn an
// unreadable phone into "configured".
test("a shell that can't tell, or fails, is believed nothing", () => {
  const broken = () => {
    throw new Error("no");
  };
  for (const change of [
    { notificationsAllowed: undefined },
    { notificationsAllowed: () => "true" },
    { incomingCallDisplayStatus: undefined },
    { incomingCallDisplayStatus: broken },
    { incomingCallDisplayStatus: () => "{" },
  ])
    expect(nativeCallSetupState({ ...device, ...change }, { registered: true }).step).toBe("unknown");
});

const registered = { enabled: true, registered: true } as const;
/**
 * Matches an open dialog, so null means closed, even if the element were still in the page.
 */
const dialog = () => document.querySelector<HTMLDialogElement>(".call-setup[open]");
/**
 * The cast hides that this is undefined while no dialog is open. Use `next()?.` where the dialog
 * may still be on its way.
 */
const next = () => dialog()?.querySelector(".primary") as HTMLButtonElement;
const words = () => dialog()?.querySelector("[role=status]")?.textContent;

/** Opens the dialog as the user does. It never opens by itself in these tests. */
function mount(options: Partial<CallSetupOptions> = {}) {
  // The callbacks read this object at each call, so a test switches the account, opts out or fakes
  // a running registration by assigning to it after mounting.
  const account = { owner: "anna", isOptedOut: false, isBusy: false };
  setup = mountNativeCallSetup({
    device,
    readOwner: async () => account.owner,
    isOptedOut: () => account.isOptedOut,
    enable: () => Object.assign(account, { isOptedOut: false }),
    connect: async () => registered,
    isBusy: () => account.isBusy,
    setBusy: (isBusy) => Object.assign(account, { isBusy }),
    ...options,
  });
  return { account, setup };
}

async function open(options?: Partial<CallSetupOptions>) {
  const mounted = mount(options);
  await mounted.setup.show();
  return mounted;
}

test("a missing permission opens the setup once for an account, and not for who has switched it off", async () => {
  phone.isAllowed = false;
  const { account } = mount();
  // Nobody has called `show` here. Mounting starts a check of its own, which needs a few turns
  // before the dialog appears.
  await expect.poll(() => next()?.textContent).toBe("Разрешить уведомления");
  dialog()?.close();
  // Returning to the page is a "focus" event. The 20 ms let the asynchronous check finish, so that
  // a dialog which stays closed is a real answer.
  const comeBack = async () => {
    window.dispatchEvent(new Event("focus"));
    await new Promise((done) => setTimeout(done, 20));
    return dialog() !== null;
  };
  expect(await comeBack()).toBe(false);
  // Anna has had her offer, while Boris is new but opted out. That refusal must not use up his
  // offer: the dialog opens for him as soon as he is opted in again.
  Object.assign(account, { owner: "boris", isOptedOut: true });
  expect(await comeBack()).toBe(false);
  account.isOptedOut = false;
  expect(await comeBack()).toBe(true);
});

test("it doesn't open over another question", async () => {
  phone.isAllowed = false;
  const other = document.body.appendChild(document.createElement("dialog"));
  other.showModal();
  mount();
  await new Promise((done) => setTimeout(done, 50));
  expect(dialog()).toBeNull();
  // The blocked attempt didn't count as an offer to this account, so the next "focus" may still
  // open the dialog.
  other.remove();
  window.dispatchEvent(new Event("focus"));
  await expect.poll(dialog).not.toBeNull();
});

test("switching on again asks for the next step, and registers nobody by itself", async () => {
  const { account } = mount({ connect: () => Promise.reject(new Error("nobody has asked for it")) });
  // Setting this after mounting is early enough: the check that mounting starts first awaits a
  // promise, so it reads the account after this line.
  account.isOptedOut = true;
  await setup?.show();
  expect(next().textContent).toBe("Включить уведомления");
  next().click();
  // The press lifts the opt-out and stops at the next question. Connecting needs a press of its
  // own.
  await expect.poll(() => next().textContent).toBe("Подключить входящие");
  expect(account.isOptedOut).toBe(false);
});

test("a press that was meant for another account does nothing", async () => {
  let connects = 0;
  const connect = async () => {
    connects += 1;
    return registered;
  };
  const { account } = await open({ connect });
  // The dialog was drawn for Anna, and the account changes before the button is pressed.
  account.owner = "boris";
  next().click();
  // The click disables the button at once and it is enabled again when the step has ended, so this
  // waits for the whole step before `connects` is read.
  await expect.poll(() => next().disabled).toBe(false);
  expect(connects).toBe(0);
  // The first press has brought the dialog up to date with Boris, so the same button now connects
  // him.
  next().click();
  await expect.poll(() => next().textContent).toBe("Закрыть");
});

test("a press during a registration that runs by itself counts after it", async () => {
  phone.display.fullScreenAllowed = false;
  const { account } = await open();
  account.isBusy = true;
  next().click();
  // The dialog looks at `isBusy` every 100 ms. Waiting 150 ms covers one more look, which must
  // still hold the press back.
  await new Promise((done) => setTimeout(done, 150));
  expect(phone.opened).toEqual([]);
  account.isBusy = false;
  await expect.poll(() => phone.opened).toEqual(["screen"]);
  await expect.poll(() => next().textContent).toBe("Подключить входящие");
});

test("a page that finds itself online during the registration doesn't call it off", async () => {
  await open({
    async connect({ owner, canSubscribe }) {
      // The event starts a check that could cancel the running registration. It has to wait for
      // the pressed step, so `canSubscribe` still answers true 20 ms later.
      window.dispatchEvent(new Event("quilba-online"));
      await new Promise((done) => setTimeout(done, 20));
      expect(await canSubscribe({ owner })).toBe(true);
      return registered;
    },
  });
  next().click();
  await expect.poll(() => next().textContent).toBe("Закрыть");
});

test("closing calls the registration off, and a permission that is taken away asks for a new one", async () => {
  const { setup } = await open({
    async connect({ owner, canSubscribe }) {
      // Closing happens in the middle of the registration. Although `connect` then returns a
      // success, the reopened dialog must still offer to connect.
      dialog()?.close();
      expect(await canSubscribe({ owner })).toBe(false);
      return registered;
    },
  });
  next().click();
  await expect.poll(dialog).toBeNull();
  await setup.show();
  expect(next().textContent).toBe("Подключить входящие");
  // A registration reported for another account must leave Anna's dialog as it is.
  setup.markRegistered("boris");
  expect(next().textContent).toBe("Подключить входящие");
  setup.markRegistered("anna");
  expect(next().textContent).toBe("Закрыть");
  // The restriction comes and goes again. Lifting it doesn't bring back "Закрыть", because the
  // earlier registration no longer counts once a permission was missing.
  for (const backgroundRestricted of [true, false]) {
    phone.display.backgroundRestricted = backgroundRestricted;
    window.dispatchEvent(new Event("focus"));
    await expect
      .poll(() => next().textContent)
      .toBe(backgroundRestricted ? "Открыть настройки приложения" : "Подключить входящие");
  }
});

test("what fails or can't be opened ends in a sentence", async () => {
  const { account } = await open({ connect: () => Promise.reject(new Error("Firebase")) });
  next().click();
  await expect.poll(words).toBe("Подключение входящих не завершено. Повторите проверку.");
  phone.display.backgroundRestricted = true;
  delete device.openSettings;
  // No event announces the new restriction, so this one press has to notice it and also fail to
  // open the settings.
  next().click();
  await expect.poll(words).toBe("В этой сборке нельзя открыть нужную настройку. Обновите приложение.");
  account.owner = "";
  next().click();
  await expect.poll(words).toMatch(/^Не удалось проверить аккаунт/);
});

test("the short way asks for the first thing that is missing", () => {
  const ask = () => {
    // `opened` keeps earlier entries, so its last one is read only when the call says that it has
    // asked for something.
    const { handled } = requestNativeNotificationSetup(device);
    return handled ? phone.opened.at(-1) : "nothing";
  };
  phone.isAllowed = false;
  // All three obstacles are there from the start. Removing them one at a time shows the order:
  // notifications, full screen, then the channel.
  Object.assign(phone.display, { fullScreenAllowed: false, callChannelHighPriority: false });
  expect(ask()).toBe("notifications");
  phone.isAllowed = true;
  expect(ask()).toBe("screen");
  phone.display.fullScreenAllowed = true;
  expect(ask()).toBe("chats calls");
  phone.display.callChannelHighPriority = true;
  expect(ask()).toBe("nothing");
  delete device.requestNotifications;
  phone.isAllowed = false;
  expect(ask).toThrow("Откройте настройки уведомлений QUILBA в Android.");
});
