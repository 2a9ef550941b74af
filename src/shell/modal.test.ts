import { expect, test } from "vitest";
import { openPanel } from "../forms/panel";
import { createModal } from "./modal";

test("a panel that opens right after another one has closed lives on", async () => {
  const dialog = document.createElement("dialog");
  const body = document.createElement("div");
  dialog.append(body);
  document.body.append(dialog);
  const app = { modal: createModal(dialog, body), getOwner: () => "anna" };
  const open = () => openPanel(app, { title: "Новая заметка", owner: "anna" });
  const first = open();
  first.close();
  const second = open();
  // the end of the first one is told only now
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect([first.life.ended, second.life.ended, second.isCurrent()]).toEqual([true, false, true]);
  second.close();
  await expect.poll(() => second.life.ended).toBe(true);
  dialog.remove();
});
