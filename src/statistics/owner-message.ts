/*
 * Draws the feedback form into the given root and sends what is written there through the
 * account's request function. One submission runs at a time, and its outcome appears in the status
 * line. A failed one leaves the text in place for another try.
 */
import { isEditedField } from "../kit/edited-forms";
import { fill, html } from "../kit/html";
import { messageOf } from "../kit/records";
import { feedbackKinds } from "../model/feedback-kinds";
import { longestFeedback } from "../model/longest-texts";
import type { StatisticsRequest } from "./statistics-requests";

/** The form for a message to the owner of the service. */
export function openOwnerMessage(root: Element, request: StatisticsRequest): void {
  fill(
    root,
    html`<p>Сообщение сохраняется для владельца QUILBA. Не указывайте пароли, коды, данные карты и чужие личные данные.</p>
      <form>
        <label>Тема<select name="kind">${Object.entries(feedbackKinds).map(([kind, name]) => html`<option value="${kind}">${name}</option>`)}</select></label>
        <label>Сообщение<textarea name="text" autocomplete="off" required minlength="5" maxlength="${longestFeedback}" rows="6"></textarea></label>
        <p role="status"></p>
        <button class="primary" type="submit">Отправить владельцу</button>
      </form>`,
  );
  const form = root.querySelector("form") as HTMLFormElement;
  const kind = form.elements.namedItem("kind") as HTMLSelectElement;
  const text = form.elements.namedItem("text") as HTMLTextAreaElement;
  const status = form.querySelector("[role=status]") as HTMLElement;
  const button = form.querySelector("button") as HTMLButtonElement;

  // Cancelling `beforeunload` makes the browser ask before the page is left with an edited
  // message.
  window.addEventListener("beforeunload", (event) => {
    if (isEditedField(text)) event.preventDefault();
  });
  form.onsubmit = async (event) => {
    event.preventDefault();
    // The disabled button doubles as the mark of a running request, so a second submit can't send
    // the message twice.
    if (button.disabled) return;
    button.disabled = true;
    status.textContent = "";
    // Remembered because the field stays editable during the request; the comparison after it
    // tells whether the text is still the one that was sent.
    const sent = text.value;
    try {
      await request("feedback", { kind: kind.value, text: sent });
      // text that was typed meanwhile is a message of its own
      if (text.value === sent) text.value = "";
      status.textContent = "Сообщение сохранено для владельца QUILBA.";
    } catch (error) {
      status.textContent = messageOf(error, "Статистика недоступна");
    } finally {
      // Runs after success and failure alike; without it one failed request would block the form
      // for good.
      button.disabled = false;
    }
  };
}
