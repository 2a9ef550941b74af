import { expect, test } from "vitest";
import { createTickets } from "../kit/ticket";
import type { App } from "../shell/app";
import { createPrivacyLists } from "./privacy-lists";

test.each([
  ["stays", "Нет заблокированных"],
  ["has left for another screen", "Чаты"],
])("whoever takes somebody off a list and %s sees: %s", async (way, expected) => {
  const main = document.createElement("main");
  const screens = createTickets();
  const app = {
    takeTicket: screens.take,
    async api(_: string, body?: unknown) {
      if (!body) return { contacts: [], blocks: [] };
      if (way === "stays") return { ok: true };
      screens.expire();
      main.textContent = "Чаты";
      return { ok: true };
    },
  } as Partial<App> as App;
  await createPrivacyLists(app, main, document.createElement("dialog")).remove("blocks", "boris");
  expect(main.textContent).toContain(expected);
});
