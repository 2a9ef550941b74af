/*
 * Runs the remove and block actions on a test app and checks what the reader sees afterwards. The
 * first test answers the server calls itself and looks at the text of the main area. The second
 * supplies the dialog and the route function, and checks how the app is routed and which event
 * follows.
 */
import { expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { elementOf, html, type Markup } from "../kit/html";
import { createTickets } from "../kit/ticket";
import { openSection } from "./privacy-lists";

test.each([
  ["stays", "Нет заблокированных"],
  ["has left for another screen", "Чаты"],
])("whoever takes somebody off a list and %s sees: %s", async (way, expected) => {
  const screens = createTickets();
  const app = testApp({
    takeTicket: screens.take,
    // A call without a body reads the lists, one with a body changes them.
    async api(_, body) {
      if (!body) return { contacts: [], blocks: [] };
      if (way === "stays") return { ok: true };
      // The ticket runs out while the change is being answered, so the action mustn't draw the
      // lists over "Чаты".
      screens.expire();
      app.main.textContent = "Чаты";
      return { ok: true };
    },
  });
  await openSection(app).actions.privacyRemove("blocks", document.createElement("button"));
  expect(app.main.textContent).toContain(expected);
});

test.each([
  ["their own chat", "chat", true],
  ["a common group", "group", false],
] as const)("whoever blocks somebody in %s", async (_, scope, openList) => {
  const row = { id: "c1", scope, name: "", unread: 0, updated: 0, ...(scope === "chat" && { peer: "boris" }) };
  const route = vi.fn(async () => undefined);
  const dialog = document.createElement("dialog");
  const modal = (_title: string, content: Markup) => {
    dialog.replaceChildren(elementOf(html`<div>${content}</div>`));
    return dialog;
  };
  const app = testApp({ state: testState("anna", { chat: "c1", chats: [row] }), route, modal });
  // Listens before the click, because the event is sent once and would otherwise be missed.
  const prepared = new Promise((resolve) => {
    addEventListener("quilba-offline-prepare", (event) => resolve((event as CustomEvent).detail), { once: true });
  });
  openSection(app).actions.block("boris", document.createElement("button"));
  dialog.querySelector<HTMLButtonElement>("#confirmBlock")?.click();
  await vi.waitFor(() => expect(route).toHaveBeenCalledWith("chats", { openList }));
  expect(await prepared).toEqual({ owner: app.getOwner() });
});
