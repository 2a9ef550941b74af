/*
 * Checks `bindButtonActions` from both sides: real clicks on buttons, and the returned function
 * that runs actions without one. The actions write to a shared log, and the tests decide when a
 * `block` action ends, so they can look at the button while it is still at work.
 */
import { expect, test, vi } from "vitest";
import { elementOf, html } from "../kit/html";
import { bindButtonActions } from "./button-actions";

function setUp() {
  const log: string[] = [];
  // One entry per `block` action that has begun. Calling it without an argument fulfils that
  // action, with an error it rejects it.
  const runs: ((failure?: Error) => void)[] = [];
  const root = elementOf(
    html`<main><button data-block="boris"><b>Заблокировать</b></button><button data-contact="vera">Добавить</button></main>`,
  );
  document.body.replaceChildren(root);
  const press = bindButtonActions(
    root,
    {
      block(peer) {
        log.push(`block ${peer}`);
        return new Promise((resolve, reject) => runs.push((failure) => (failure ? reject(failure) : resolve())));
      },
      contact: (peer, { dataset }) => void log.push(`contact ${peer} ${dataset.from ?? ""}`),
    },
    (text) => log.push(text),
  );
  const [block, contact] = root.querySelectorAll("button") as unknown as [HTMLButtonElement, HTMLButtonElement];
  return { log, runs, press, block, contact };
}

test("a press is seen until its work is done; meanwhile the button keeps the focus and takes no other press", async () => {
  const { log, runs, block, contact } = setUp();
  block.focus();
  // Hits the element inside the button, so the handler has to find the button around it.
  block.querySelector("b")?.click();
  block.click();
  contact.click();
  // The second press on `block` left no entry. The space after "vera" stands before the missing
  // `from`.
  expect(log).toEqual(["block boris", "contact vera "]);
  expect([block.ariaDisabled, document.activeElement]).toEqual(["true", block]);
  runs[0]?.(new Error("Нельзя"));
  // The rejection is handled asynchronously, so the button is freed only after this step.
  await vi.waitFor(() => expect(block.ariaDisabled).toBeNull());
  block.click();
  expect(log.slice(2)).toEqual(["Нельзя", "block boris"]);
});

test("a section does what a button does, and hears itself when it fails", async () => {
  const { log, runs, press } = setUp();
  await press({ contact: "vera", from: "calendar" });
  const blocked = press({ block: "boris" });
  runs[0]?.(new Error("Нельзя"));
  await expect(blocked).rejects.toThrow("Нельзя");
  // No "Нельзя" in the log: the failure went to the caller and not to the notice.
  expect(log).toEqual(["contact vera calendar", "block boris"]);
});
