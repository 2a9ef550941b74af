/*
 * Submits a form whose action takes its own dialog or screen off the page and then fails, so that
 * the failure can only be told through `notice`. Each row pairs a place with the sentence expected
 * there: the name of the place, then what became of the text.
 */
import { afterEach, expect, test, vi } from "vitest";
import { userEvent } from "vitest/browser";
import { elementOf, html, type Markup } from "../kit/html";
import { ApiError, readFailed } from "../kit/request-json";
import { createFormRun } from "./form-run";

afterEach(() => document.body.replaceChildren());

/**
 * Promises a kept draft, so it may reach the user only where the form has one and the device could
 * store it; the other rows expect `readFailed` instead.
 */
const textIsKept = "Подтверждение отправки не получено. Текст остаётся в черновике.";

test.each([
  [
    "closed a dialog",
    html`<dialog open aria-label="Имя"><form><button></button></form></dialog>`,
    `«Имя»: ${readFailed}`,
  ],
  [
    "left a screen",
    html`<main><h1><span hidden>♡ </span>Знакомства</h1><form><button></button></form></main>`,
    `«Знакомства»: ${readFailed}`,
  ],
  [
    "closed a form with a draft",
    html`<dialog open aria-label="Событие"><form data-draft><button></button></form></dialog>`,
    `«Событие»: ${textIsKept}`,
  ],
  [
    "closed a form whose text the device couldn't keep",
    html`<dialog open aria-label="Событие"><form data-draft data-unkept><button></button></form></dialog>`,
    `«Событие»: ${readFailed}`,
  ],
])("whoever has %s before it failed hears what has failed, and what is left of it", async (_, place: Markup, said) => {
  const root = elementOf(place);
  document.body.append(root);
  const notice = vi.fn();
  // The form is looked up at once, so it has to be in the document already.
  createFormRun(notice)("form", async () => {
    root.remove();
    throw new ApiError(textIsKept, 503);
  });
  await userEvent.click(root.querySelector("button") as HTMLElement);
  await vi.waitFor(() => expect(notice).toHaveBeenCalledOnce());
  expect(notice.mock.calls[0]?.[0]).toBe(said);
});
