/*
 * Checks registering, reading the push token and switching off, with a pretended shell on `window`
 * and a fetcher in place of the network. `serverWith` gives valid replies and records posted
 * bodies; a case spoils single fields of one reply. Failures are judged by their text and by how
 * many posts went out before the stop, which pins down the order of the steps. Tokens mostly come
 * from a fixed `readToken`, and only the tests of `readNativePushToken` ask the shell.
 */
import { beforeEach, expect, test } from "vitest";
import { notifications } from "../../tests/native-shell/notifications";
import {
  type ConnectOptions,
  connectNativePush,
  disconnectNativePush,
  readNativePushToken,
} from "./native-push-registration";

/**
 * 50 characters is the shortest token that passes, so cutting off one makes the "short token"
 * case.
 */
const token = "t".repeat(50);
/**
 * 16 characters four times give the 64 lower-case hex digits that a grant must have.
 */
const grant = "0123456789abcdef".repeat(4);
const config = { enabled: true, bindingProtocol: 1, groupReminderProtocol: 1, diagnosticProtocol: 1 };
const protocols = { bindingProtocol: 1, groupReminderProtocol: 1, diagnosticProtocol: 1 };
const replies = {
  me: { id: "anna" } as object,
  config: config as object,
  subscribe: { ok: true, ready: false, registrationId: "r1", refreshGrant: grant, ...protocols } as object,
  ready: { ok: true, ready: true, registrationId: "r1", ...protocols } as object,
  remove: { ok: true } as object,
};

type Change = Partial<Record<keyof typeof replies, object>>;

/** A server with valid replies, except for the fields in `change`. */
function serverWith(change: Change = {}) {
  const bodies: Record<string, unknown>[] = [];
  const fetcher: ConnectOptions["fetcher"] = async (url, options) => {
    const body = options?.body ? JSON.parse(String(options.body)) : null;
    if (body) bodies.push(body);
    // Posts are answered by their `action`, so the keys of `replies` have to match the action
    // names. A request without a body gets `config`.
    const name = (url === "/api/me" ? "me" : (body?.action ?? "config")) as keyof typeof replies;
    // The expiry is worked out at each request, so it lies a minute ahead however long the tests
    // run. It comes first, so that a case can override it.
    const reply = { refreshExpires: Date.now() + 60_000, ...replies[name], ...change[name] };
    // `status` and `headers` shape the response and are kept out of its JSON: `{ status: 403,
    // error: "Нельзя" }` is sent as a 403 whose body holds only `error`.
    const { status = 200, headers, ...data } = reply as { status?: number; headers?: HeadersInit };
    return Response.json(data, { status, headers });
  };
  return { fetcher, bodies };
}

beforeEach(() => {
  Reflect.deleteProperty(window, "QuilbaDevice");
  notifications();
});

/**
 * `result` is handed back as a promise, so a test can expect its rejection, and `bodies` keeps
 * filling meanwhile.
 */
const connect = (change?: Change, options: ConnectOptions = {}) => {
  const { fetcher, bodies } = serverWith(change);
  return { bodies, result: connectNativePush({ fetcher, readToken: async () => token, ...options }) };
};

test("a phone and a server that know everything register in two steps, and the phone may renew it", async () => {
  const { result, bodies } = connect();
  expect(await result).toEqual({ enabled: true, registered: true, diagnosticReady: true });
  // The order counts: the second post repeats the registration id that the first one was given.
  expect(bodies).toEqual([
    { action: "subscribe", token, ...protocols },
    { action: "ready", token, bindingProtocol: 1, registrationId: "r1" },
  ]);
  expect(window.phone.notifications.grant).toMatchObject({ owner: "anna", grant, token });
});

test("an older phone and an older server agree on less", async () => {
  // The server still offers reminders here, but they need the two-step registration, so the post
  // carries none of the protocol fields.
  const older = { bindingProtocol: 0, diagnosticProtocol: 0 };
  const { result, bodies } = connect({ config: older }, { device: {} });
  expect(await result).toEqual({ enabled: true, registered: true });
  expect(bodies).toEqual([{ action: "subscribe", token }]);
});

test("a server without a sender registers nobody, and that is no error", async () => {
  const { result, bodies } = connect({ config: { enabled: false } });
  expect(await result).toEqual({ enabled: false });
  expect(bodies).toEqual([]);
});

/**
 * With this header the reply counts as a stored copy, which can't prove who is signed in now.
 */
const offline = { headers: { "x-quilba-offline": "1" } };
const unbound = { ...replies.subscribe, bindingProtocol: 0 };
// The number is how many posts went out before the failure: 0 stops before subscribing, 1 after
// it, 2 after the "ready" step. For example, "r1" from the first post and "r2" from the second
// only clash after both, so that row expects 2. A check that moves to another step can fail here
// even if its text stays the same.
for (const [name, change, sent, text, options] of [
  ["a copy names the account", { me: offline }, 0, "Для подключения уведомлений нужна связь с сервером"],
  ["nobody is signed in", { me: { id: "" } }, 0, "Войдите в аккаунт"],
  ["another account", { me: { id: "boris" } }, 0, "Аккаунт изменился. Подключение уведомлений отменено"],
  ["a refusal in words", { config: { status: 403, error: "Нельзя" } }, 0, "Нельзя"],
  ["a silent refusal", { config: { status: 500 } }, 0, "Не удалось подключить уведомления"],
  [
    "a phone that wants two steps",
    { config: { bindingProtocol: 0 } },
    0,
    "Сервер ещё не поддерживает защищённые входящие этой демо-сборки",
  ],
  ["a phone that can't renew", {}, 0, "Обновите приложение для защищённой регистрации входящих", { device: {} }],
  [
    "a short token",
    {},
    0,
    "Не удалось получить адрес уведомлений устройства",
    { readToken: async () => token.slice(1) },
  ],
  ["an odd token", {}, 0, "Не удалось получить адрес уведомлений устройства", { readToken: async () => `${token}/` }],
  ["no word of it", { subscribe: { ok: "yes" } }, 1, "Сервер не подтвердил сохранение подписки устройства"],
  ["no reminders", { subscribe: { groupReminderProtocol: 0 } }, 1, "Сервер не подтвердил протокол напоминаний"],
  [
    "a grant in capitals",
    { subscribe: { refreshGrant: grant.toUpperCase() } },
    1,
    "Сервер не выдал право фонового обновления",
  ],
  [
    "a grant that has run out",
    { subscribe: { refreshExpires: Date.now() - 1 } },
    1,
    "Сервер не выдал право фонового обновления",
  ],
  ["one step instead of two", { subscribe: unbound }, 1, "Сервер не подтвердил этап настройки входящих"],
  ["another registration", { ready: { registrationId: "r2" } }, 2, "Подключение входящих ещё не подтверждено сервером"],
  ["reminders forgotten", { ready: { groupReminderProtocol: 0 } }, 2, "Напоминания устройства ещё не подтверждены"],
] as [string, Change, number, string, ConnectOptions?][]) {
  test(`it is not registered: ${name}`, async () => {
    const { result, bodies } = connect(change, {
      expectedOwner: name === "nobody is signed in" ? undefined : "anna",
      ...options,
    });
    await expect(result).rejects.toThrow(text);
    expect(bodies).toHaveLength(sent);
  });
}

test("an account that goes in the middle is taken no step further", async () => {
  // In the order in which `connectNativePush` asks `canSubscribe`.
  const texts = [
    "Подключение уведомлений отменено",
    "Аккаунт изменился после сохранения подписки",
    "Аккаунт изменился перед включением входящих",
    "Аккаунт изменился после включения входящих",
  ];
  for (const [step, text] of texts.entries()) {
    let asked = 0;
    // Agrees `step` times and then refuses. With step 2, the calls counted 0 and 1 pass and the
    // third is refused, just before the "ready" post.
    const { result, bodies } = connect({}, { canSubscribe: () => asked++ < step });
    await expect(result).rejects.toThrow(text);
    // The second and third checks both lie between the two posts, hence the same count of 1.
    expect(bodies).toHaveLength([0, 1, 1, 2][step] ?? 0);
  }
});

test("switched off offline, the phone renews nothing any more", async () => {
  // Registers first, so that there is a grant to lose.
  await connect().result;
  const { fetcher } = serverWith({ me: offline });
  const disconnect = disconnectNativePush({ fetcher, readToken: async () => token });
  // Looked at before anything is awaited: the right to renew has to go at once, ahead of the first
  // request, since that request fails offline.
  expect(window.phone.notifications.grant).toBeNull();
  await expect(disconnect).rejects.toThrow("Для отключения уведомлений нужна связь с сервером");
});

test("the phone gives its address, each answer to its own question", async () => {
  const phone = window.phone.notifications;
  // Not awaited, so two questions are open on the same event target. Without comparing request
  // ids, the answer to one could settle the other.
  const early = readNativePushToken();
  phone.token = token;
  expect(await readNativePushToken()).toBe(token);
  expect(await early).toMatch(/^pretended:/);
});

const unavailable = "Фоновые уведомления через Google сейчас недоступны: сервисы отсутствуют";
// The first object changes the phone, the second its display status. "toString" is a name that
// plain objects inherit, so a code looked up carelessly in a table would be found; it has to end
// as an unknown fault.
for (const [name, change, display, text, reason] of [
  ["Google's services are renewed", {}, { googlePlayServicesStatus: 18 }, "Сервисы Google требуют обновления"],
  ["there are none", {}, { googlePlayServicesStatus: 1 }, unavailable],
  ["Android shows nothing", { isAllowed: false }, {}, "Разрешите уведомления QUILBA в настройках телефона"],
  ["nobody answers", { token: null }, {}, "Не удалось связаться с сервисом уведомлений"],
  ["a fault of the app", { tokenError: "firebase-auth-error" }, {}, "Firebase отклонил", { retry: false }],
  [
    "an unknown fault",
    { tokenError: "toString" },
    {},
    "Точная причина пока не подтверждена",
    { tokenReason: "unavailable", retry: true },
  ],
] as [string, object, object, string, object?][]) {
  test(`the phone has no address: ${name}`, async () => {
    Object.assign(window.phone.notifications, change);
    Object.assign(window.phone.notifications.display, display);
    // The short limit spares the silent phone the default 15 seconds. If a token came after all,
    // `error` would be a string and the match below would fail.
    const error: unknown = await readNativePushToken({ timeoutMs: 200 }).catch((failure: unknown) => failure);
    expect(error).toMatchObject({ message: expect.stringContaining(text), ...reason });
  });
}

test("to switch off, no permission is needed", async () => {
  // With the default check, the missing permission alone would already reject the call.
  window.phone.notifications.isAllowed = false;
  window.phone.notifications.display.googlePlayServicesStatus = 3;
  expect(await readNativePushToken({ checkPermission: false })).toMatch(/^pretended:/);
});
