import { afterEach, expect, test } from "vitest";
import { cdp } from "vitest/browser";
import { clock } from "../kit/formats";
import { html } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { followTimeZone } from "./time-zone-change";

const devTools = cdp() as unknown as { send: (command: string, fields: object) => Promise<void> };
const travelTo = (timezoneId: string) => devTools.send("Emulation.setTimezoneOverride", { timezoneId });
afterEach(() => travelTo(""));

test("whoever travels with the chats open sees every time by the clock of where he is", async () => {
  await travelTo("Europe/Moscow");
  const list = document.createElement("div");
  list.id = "messages";
  document.body.replaceChildren(list);
  const rows = [{ id: "a", created: Date.UTC(2026, 0, 5, 8) }];
  const draw = () =>
    patchList(
      list,
      rows,
      "data-id",
      ({ id }) => id,
      ({ id, created }) => html`<p data-id="${id}">${clock(created)}</p>`,
      (drawn, row) => drawn === row,
    );
  draw();
  followTimeZone(document.body, draw);
  expect(list.textContent).toBe("11:00");
  await travelTo("Asia/Novosibirsk");
  document.dispatchEvent(new Event("visibilitychange"));
  expect(list.textContent).toBe("15:00");
});
