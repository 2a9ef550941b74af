/*
 * Draws the suggestion screen into the main element and then hands its panel to the code that
 * keeps the draft and makes the letter. The markup has to stand first, because mounting looks up
 * the form, its fields and the status line in it. Without an owner nothing is drawn, as a draft is
 * stored under one.
 */
import type { App } from "../app/app";
import { watchCutText } from "../forms/cut-text-notice";
import { fill, html } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { head } from "../kit/screen-parts";
import * as offlineStore from "../store/offline-store";
import { longestSuggestion, suggestionKinds } from "./suggestion-drafts";
import { mountSuggestionForm } from "./suggestion-form";

/** The screen on which a user writes to the support. */

const mail = __OPERATOR__.supportMail;

export const openSection = (app: App) => ({
  screens: {
    async suggestions(life: Lifetime): Promise<void> {
      const owner = app.getOwner();
      if (!owner) return;
      fill(
        app.main,
        html`${head("Предложить улучшение")}
          <section class="panel suggestion">
            <p>Расскажите, какой функции не хватает или что нужно сделать удобнее. Пожелания принимает поддержка QUILBA.</p>
            <form data-draft novalidate>
              <label>Тема<select name="kind">${suggestionKinds.map((kind) => html`<option>${kind}</option>`)}</select></label>
              <label>Ваше пожелание<textarea name="text" rows="6" autocomplete="off" required minlength="5" maxlength="${longestSuggestion}" placeholder="Опишите идею или проблему"></textarea></label>
              <p class="hint">Не указывайте пароли, коды входа и данные банковской карты. Текст сохраняется на этом устройстве. Кнопка откроет письмо: отправку нужно подтвердить в почтовой программе.</p>
              <button class="primary" type="submit">Открыть письмо в поддержку</button>
              <p role="status"></p>
            </form>
            <p class="hint">Если почтовая программа не настроена, напишите на <a href="mailto:${mail}">${mail}</a>.</p>
            <button class="secondary" type="button" data-route="more">Назад в разделы</button>
          </section>`,
      );
      // The panel itself and not the main element, which would stay connected when another screen
      // takes its place.
      const root = app.main.querySelector(".suggestion") as HTMLElement;
      watchCutText(root.querySelector("textarea") as HTMLTextAreaElement, app.notice);
      await mountSuggestionForm({
        root,
        owner,
        store: offlineStore,
        // Three things end the form's right to act: the screen's life is over, the panel has left
        // the document, or the owner is no longer the one whose draft was opened.
        isCurrent: () => !life.ended && root.isConnected && app.getOwner() === owner,
        // A mailto link goes to the mail program, so the page and its form stay.
        openEmail: (link) => location.assign(link),
      });
    },
  },
});
