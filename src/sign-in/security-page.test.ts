/*
 * Drives the security page on its real markup, with one stub for the calls that change something
 * and another for the question of who is signed in. The cases cover an unknown account, a network
 * that comes back, an account switched in another tab, and the pause after too many attempts. Each
 * test mounts the page under a new lifetime; the cleanup ends it and removes the markup, because
 * elements are found by id in the shared document.
 */
import { afterEach, expect, test } from "vitest";
import { createLifetime } from "../kit/lifetime";
import securityMarkup from "../pages/demo-security.html?raw";
import { AuthRequestError } from "./auth-request";
import { mountSecurityPage } from "./security-page";
import { showPage } from "./sign-in-testing";

/**
 * The cast hides a missing element: a wrong id gives null and fails at the first property that is
 * read.
 */
const find = <Kind extends HTMLElement = HTMLInputElement>(id: string) => document.getElementById(id) as Kind;
const status = () => find("reserveStatus").textContent;
const confirm = () => document.querySelector('#verifyReserve [type="submit"]') as HTMLButtonElement;

let life = createLifetime();
afterEach(() => {
  life.end();
  document.querySelector(".shell, main")?.remove();
});

/**
 * The account is a function because a response body can be read only once, and because a test can
 * then change the answer after mounting.
 */
async function openPage(account: () => Response, call = async (_: string): Promise<unknown> => ({ challenge: "c" })) {
  life = createLifetime();
  showPage(securityMarkup);
  await mountSecurityPage(life, { call, fetcher: async () => account() });
}

/**
 * Setting a value fires no event, but the clicks on the checkboxes do, and these make the page
 * redraw its button. So the address has to be set first.
 */
function fillIn(): void {
  find("reserveEmail").value = "a@b.example";
  find("terms").click();
  find("personalData").click();
}

const anna = () => Response.json({ id: "anna" });

test.each([
  ["signed out", () => Response.json({ error: "Войдите в аккаунт." }, { status: 401 }), "Сначала войдите в аккаунт"],
  [
    "a copy of the device",
    () => Response.json({ id: "anna" }, { headers: { "x-quilba-offline": "1" } }),
    "Подключитесь и подтвердите вход",
  ],
])("%s: no code can be asked for", async (_, account, words) => {
  await openPage(account);
  // With the form complete, only the unknown account can keep the button disabled.
  fillIn();
  expect(status()).toBe(words);
  expect(find("requestReserve").disabled).toBe(true);
});

test("who opened the page without a network goes on when it is back", async () => {
  let account = () => new Response(null, { status: 503 });
  await openPage(() => account());
  fillIn();
  account = anna;
  window.dispatchEvent(new Event("online"));
  await expect.poll(status).toBe("Укажите отдельную резервную почту.");
  expect(find("requestReserve").disabled).toBe(false);
  // This second click removes the tick, so the form is no longer valid.
  find("terms").click();
  expect(find("requestReserve").disabled).toBe(true);
});

test.each([
  ["while a code is requested", "Аккаунт изменился. Почта не подтверждена."],
  ["before the code is confirmed", "Аккаунт изменился. Повторите привязку почты."],
])("another tab opens another account %s", async (moment, words) => {
  const isEarly = moment.startsWith("while");
  let signedIn = "anna";
  life = createLifetime();
  showPage(securityMarkup);
  await mountSecurityPage(life, {
    async call() {
      // Switching inside the call lets a check made before it pass; only one made after it can
      // notice.
      if (isEarly) signedIn = "boris";
      return { challenge: "c" };
    },
    // refuses what is meant for another account, as the service does
    async fetcher(_, options) {
      // A request that names no account is answered for whoever is signed in. One that names
      // "anna" while "boris" is signed in gets the 409.
      const named = new Headers(options?.headers).get("x-quilba-account") ?? signedIn;
      if (named !== signedIn) return Response.json({ error: "Аккаунт изменился. Обновите экран." }, { status: 409 });
      return Response.json({ id: signedIn });
    },
  });
  fillIn();
  find("requestReserve").click();
  if (!isEarly) {
    // Without this wait the switch could already hit the request for the code, which is the other
    // case.
    await expect.poll(status).toBe("Код отправлен. Почта ещё не подтверждена.");
    signedIn = "boris";
    find("reserveCode").value = "12345678";
    confirm().click();
  }
  await expect.poll(status).toBe(words);
});

test("after too many codes every button waits for the end of the pause", async () => {
  let refusal: Error | null = null;
  await openPage(anna, async () => {
    if (refusal) throw refusal;
    return { challenge: "c", codeLength: 4 };
  });
  fillIn();
  find("requestReserve").click();
  await expect.poll(status).toBe("Код отправлен. Почта ещё не подтверждена.");
  expect(find("reserveCode").pattern).toBe("[0-9]{4}");
  // From here on each call is refused; the 2000 ms appear as the 2 seconds in the status.
  refusal = new AuthRequestError("Слишком много попыток", 429, null, 2000);
  find("reserveCode").value = "1234";
  confirm().click();
  await expect.poll(status).toBe("Повторите через 2 секунды.");
  const buttons = () => [find("requestReserve"), confirm(), find("newReserveCode")].map(({ disabled }) => disabled);
  expect(buttons()).toEqual([true, true, true]);
  await expect.poll(status).toBe("Пауза закончилась. Запросите новый код.");
  expect(buttons()).toEqual([false, false, false]);
  find("newReserveCode").click();
  expect([find("reserve").hidden, find("verifyReserve").hidden]).toEqual([false, true]);
});
