import { expect, test } from "vitest";
import { createTickets } from "../kit/ticket";
import { testApp } from "../shell/app-testing";
import { openSection } from "./privacy-lists";

test.each([
  ["stays", "Нет заблокированных"],
  ["has left for another screen", "Чаты"],
])("whoever takes somebody off a list and %s sees: %s", async (way, expected) => {
  const screens = createTickets();
  const app = testApp({
    takeTicket: screens.take,
    async api(_, body) {
      if (!body) return { contacts: [], blocks: [] };
      if (way === "stays") return { ok: true };
      screens.expire();
      app.main.textContent = "Чаты";
      return { ok: true };
    },
  });
  await openSection(app).actions.privacyRemove("blocks", document.createElement("button"));
  expect(app.main.textContent).toContain(expected);
});
