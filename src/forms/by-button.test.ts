/*
 * Presses Enter in a live page, in a one-line field, in a text area and on the button of one form,
 * and counts the submit events to show where `sendByButton` holds the key back.
 */
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { elementOf, html } from "../kit/html";
import { sendByButton } from "./by-button";

afterEach(() => document.body.replaceChildren());

test("Enter in a field sends nothing, on the button and in a text it does what it always does", async () => {
  const form = elementOf(
    html`<form><input name="price" value="5"><textarea name="body"></textarea><button>Опубликовать</button></form>`,
  ) as HTMLFormElement;
  const sent = vi.fn((event: Event) => event.preventDefault());
  form.addEventListener("submit", sent);
  sendByButton(form);
  document.body.append(form);
  const [price, body, button] = form.elements as unknown as [HTMLInputElement, HTMLTextAreaElement, HTMLButtonElement];
  price.focus();
  await userEvent.keyboard("{Enter}");
  body.focus();
  await userEvent.keyboard("а{Enter}б");
  // Zero covers both presses so far; the line break in the text shows that Enter there keeps its
  // default.
  expect([sent.mock.calls.length, body.value]).toEqual([0, "а\nб"]);
  button.focus();
  await userEvent.keyboard("{Enter}");
  expect(sent).toHaveBeenCalledOnce();
});
