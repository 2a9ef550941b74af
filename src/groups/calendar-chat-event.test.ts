/*
 * Opens a chat event from the calendar without a network, then lets the network return twice and
 * answers the event in between. The fake api holds back each read until the test releases it, so
 * the test decides in which order the reads and the press take effect. The answer must still be
 * visible after the late read.
 */
import { afterEach, expect, test, vi } from "vitest";
import { testApp, testState } from "../app/app-testing";
import { elementOf, html } from "../kit/html";
import { createModal } from "../shell/modal";
import { openSection } from "./calendar-chat-event";
import type { ChatEvent } from "./chat-event-records";

const { classList } = document.documentElement;
const offline = "quilba-offline";
// The class and the page belong to the document that the tests share, so both are put back.
afterEach(() => {
  classList.remove(offline);
  document.body.replaceChildren();
});

const event: ChatEvent = {
  id: "walk",
  scope: "chat",
  target: "c",
  owner: "boris",
  title: "Прогулка",
  location: "",
  description: "",
  startsAt: Date.now(),
  endsAt: Date.now() + 3_600_000,
  cancelled: false,
  response: null,
  counts: { going: 0, maybe: 0, declined: 0 },
};

test("a network that comes back twice takes no answer away", async () => {
  const dialog = elementOf(html`<dialog><div></div></dialog>`) as HTMLDialogElement;
  document.body.append(dialog);
  const modal = createModal(dialog, dialog.firstElementChild as HTMLElement);
  /** The reads that wait for their answer. */
  const reads: (() => void)[] = [];
  // A call with a body is the user's answer and returns at once; a call without one is a read and
  // waits in the list.
  const api = async (_: string, body?: unknown) => {
    if (body) return { ...event, response: "going", counts: { ...event.counts, going: 1 } };
    await new Promise<void>((answer) => reads.push(answer));
    return [event];
  };
  const section = openSection(testApp({ state: testState("anna", { route: "calendar" }), api, modal }));
  const going = () => dialog.querySelector<HTMLButtonElement>("[data-answer=going]");

  // Set before the opening, so that the first card is drawn with its answers disabled.
  classList.add(offline);
  const button = elementOf(html`<button data-scope="chat" data-target="c"></button>`) as HTMLButtonElement;
  const opening = section.actions.calendarChatEvent("walk", button);
  // The opening waits for this read, so it can be awaited only after the release.
  reads[0]?.();
  await opening;
  expect(going()?.disabled).toBe(true);

  classList.remove(offline);
  // No card with buttons is drawn yet, so both events start a read: reads[1] and reads[2].
  for (const _ of [1, 2]) window.dispatchEvent(new Event("quilba-online"));
  reads[1]?.();
  await vi.waitFor(() => expect(going()?.disabled).toBe(false));
  going()?.click();
  // The late read returns an event without an answer. Drawing it would replace the card in which
  // "going" was pressed.
  reads[2]?.();
  await vi.waitFor(() => expect(going()?.ariaPressed).toBe("true"));
});
