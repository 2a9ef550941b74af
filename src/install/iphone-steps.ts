/*
 * Fills a place on the page with the steps for adding the web app to an iPhone's home screen, and
 * with a field and a button for carrying the address over to Safari. Each call replaces the
 * earlier steps and resets the status, so it can be repeated freely. The status line serves both
 * the introduction and the outcome of copying.
 */
import { reportFault } from "../kit/faults";
import { elementsOf, html } from "../kit/html";

export interface IphoneStepsOptions {
  /** The button that unfolds the steps, where there is one. */
  button?: HTMLElement;
  status: HTMLElement;
  help: HTMLElement;
}

/** No page can put itself on the home screen of an iPhone: it can only tell how, and only Safari does it. */
export function renderIosSteps({ button, status, help }: IphoneStepsOptions): void {
  help.hidden = false;
  if (button) button.ariaExpanded = "true";
  status.textContent = "Добавьте значок QUILBA на главный экран через Safari.";
  // Earlier steps go together with their handlers. The field and the button are therefore looked
  // up afterwards, among the new elements.
  help.replaceChildren(
    ...elementsOf(html`
    <p>Если ссылка открыта в Telegram, WhatsApp или другом приложении: скопируйте адрес ниже, откройте Safari и вставьте его в адресную строку.</p>
    <input readonly autocomplete="off" aria-label="Адрес QUILBA для Safari" value="${location.origin}/">
    <button class="secondary" type="button">Скопировать адрес для Safari</button>
    <ol class="steps">
      <li>Откройте ${location.host} в Safari.</li>
      <li>Нажмите «Поделиться» — квадрат со стрелкой вверх. Если кнопки не видно, откройте меню страницы рядом с адресной строкой.</li>
      <li>Выберите «На экран Домой». Если пункта нет, найдите «Изменить действия» и добавьте его.</li>
      <li>Если есть переключатель «Открывать как веб-приложение», включите его. Нажмите «Добавить».</li>
      <li>Найдите значок QUILBA на экране «Домой» и откройте приложение с него.</li>
    </ol>
    <p class="hint">Для iPhone устанавливается веб-приложение. App Store-версия пока не опубликована. Эта страница не может сама добавить значок без вашего действия в Safari.</p>`),
  );
  const field = help.querySelector("input") as HTMLInputElement;
  const copy = help.querySelector("button") as HTMLButtonElement;
  copy.onclick = async () => {
    try {
      await navigator.clipboard.writeText(field.value);
      status.textContent = "Адрес скопирован. Откройте Safari и вставьте его в адресную строку.";
    } catch (error) {
      reportFault(error);
      // The clipboard can refuse, for instance without permission. The address is then selected,
      // which a read-only field allows, so that it can be copied by hand.
      field.focus();
      field.select();
      status.textContent = "Адрес выделен. Нажмите «Скопировать», затем вставьте его в Safari.";
    }
  };
}
