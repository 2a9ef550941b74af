/*
 * Opens a form with one listing and sends what its owner has changed, along with the values he is
 * believed to have seen, so that the server can refuse an edit that would overwrite another
 * window's. A save checks the words, reads the listing afresh, lays the edits over that reading
 * and works out the expected values. Two variables carry knowledge from one attempt to the next:
 * known, the state this form may claim to have seen, and unanswered, the state before a save whose
 * fate is unclear. After a success the reply is merged into the list behind the dialog.
 */
import type { PageApp } from "../app/app";
import { createChanges } from "../forms/changes";
import { heldForm, readFormData } from "../forms/form-data";
import { createFormRun } from "../forms/form-run";
import { openLoadedPanel } from "../forms/loaded-panel";
import { mayClose } from "../kit/edited-forms";
import { readFresh } from "../kit/fresh-read";
import { fill, html, type Markup } from "../kit/html";
import { isRecord, messageOf, statusOf, textOf } from "../kit/records";
import type { Fetcher } from "../kit/request-json";
import { sameData } from "../kit/same-data";
import { type Listing, listingLengths, mostRubles, readListings } from "../model/listing";
import { audienceFields, bindAudienceFields, checkedAudiences } from "./market-audience";
import { housingTextIssue, propertyRoleField } from "./market-property";
import { shownListings } from "./shown-listings";

/** The owner of a listing changes its words and its price. */

const editForm = ({ title, body, price, category, ...more }: Listing): Markup => html`<form id="marketEdit">
  <label>Заголовок<input name="title" required maxlength="${listingLengths.title}" autocomplete="off" value="${title}"></label>
  <label>Описание<textarea name="body" required maxlength="${listingLengths.body}" rows="7" autocomplete="off">
${body}</textarea></label>
  <label>Цена, ₽<input name="price" type="number" required min="0" max="${mostRubles}" step="0.01" inputmode="decimal" autocomplete="off" value="${price}"></label>
  ${category === "Недвижимость" && propertyRoleField(more.property_role)}
  ${audienceFields(more.audiences, more.product_group, more.promotion_text)}
  <p class="hint">Изменение цены относится к новым обращениям. Согласованные бронирования сохраняют свою стоимость.</p>
  <p class="form-error" role="alert"></p>
  <button type="submit">Сохранить изменения</button>
  <button class="secondary" type="button" data-cancel>Отмена</button></form>`;

/**
 * Values by field name, from the form or from a listing. The price is text in both, so that the
 * two can be compared.
 */
type Edit = Record<string, unknown>;

/** What the form can change, as it stands in the fields. */
const editable = ({
  title,
  body,
  price,
  category,
  audiences,
  product_group,
  promotion_text,
  property_role,
}: Listing): Edit => ({
  title,
  body,
  price: String(price),
  ...(category === "Недвижимость" && { property_role }),
  audiences,
  product_group,
  promotion_text,
});

export interface ListingEditOptions {
  /**
   * The id is enough, as the rest is read when the form opens.
   */
  listing: Pick<Listing, "id">;
  owner: string;
  /** Called when the form is done: true after a save, false when it was cancelled. */
  saved: (isSaved: boolean) => Promise<void>;
  fetcher?: Fetcher;
}

export async function editMarketListing(app: PageApp, options: ListingEditOptions): Promise<void> {
  const { listing, owner, saved, fetcher } = options;
  const path = `listings?${new URLSearchParams({ listing: listing.id })}`;
  // Serves the opening and the reading before a save, so a listing that has gone in the meantime
  // ends the save with this message.
  const findIn = (reply: unknown): Listing => {
    const [found] = readListings(reply);
    if (!found) throw new Error("Объявление недоступно.");
    return found;
  };
  const opened = await openLoadedPanel(app, { title: "Редактировать объявление", owner }, async () => {
    const { replies, isFresh } = await readFormData(app, owner, [path], { fetcher });
    return { before: findIn(replies[0]), isFresh };
  });
  if (!opened) return;
  const { panel } = opened;
  const { before, isFresh } = opened.data;
  const retry = html`<button class="secondary" type="button" data-retry>Повторить</button>`;
  fill(panel.root, isFresh ? editForm(before) : heldForm(editForm(before), retry));
  // Starts over with the same options. No form run catches errors here, so they go to a notice.
  panel.root.querySelector("[data-retry]")?.addEventListener("click", () => {
    editMarketListing(app, options).catch((error: unknown) => app.notice(messageOf(error)));
  });
  const form = panel.root.querySelector("#marketEdit") as HTMLFormElement;
  bindAudienceFields(form);
  // The question may stay open for a while, and the panel can be replaced meanwhile; hence the
  // second check after the wait.
  (form.querySelector("[data-cancel]") as HTMLElement).onclick = async () => {
    if ((await mayClose(panel.root)) && panel.isCurrent()) await saved(false);
  };

  // Object.fromEntries keeps the last value of a repeated name, so several ticked audiences would
  // shrink to one. They are read separately.
  const readForm = (): Edit => ({ ...Object.fromEntries(new FormData(form)), audiences: checkedAudiences(form) });
  // The baseline comes from the filled form and not from the listing, because a field may write a
  // value differently from the server.
  const changesIn = createChanges(readForm());
  /** The listing as somebody has seen it here, or as this form has left it. */
  let known = editable(before);
  /** The listing before the last save, while nobody has answered to that. */
  let unanswered: Edit | null = null;
  createFormRun(app.notice)("#marketEdit", async () => {
    const now = readForm();
    const { title, body, promotion_text: promotion } = now;
    const words = { title: textOf(title), body: textOf(body), promotion_text: textOf(promotion) };
    const issue = housingTextIssue({ category: before.category, ...words });
    if (issue) throw new Error(issue);
    // Read before each save. If this fails, nothing is sent and unanswered stays as it was.
    const newest = editable(findIn(await readFresh(path, owner, { fetcher })));
    // it has arrived, and stands there as the server writes it
    if (unanswered && !sameData(unanswered, newest)) [known, unanswered] = [newest, null];
    // Fields left alone take the newest value, edited ones what was typed.
    const next = changesIn(newest, now);
    // the server refuses the change when another window has changed the same field
    const expected = Object.fromEntries(
      Object.entries(newest).map(([name, value]) => [name, sameData(next[name], value) ? value : known[name]]),
    );
    // Noted before the request, so that it still stands if the answer is lost. The earlier value
    // is kept for a refusal.
    const earlier = unanswered;
    unanswered = newest;
    // Only the expected price turns back into a number, "1000.5" into 1000.5; the new one goes out
    // as text.
    const edit = { ...next, id: before.id, expected: { ...expected, price: Number(expected.price) } };
    const reply = await app.api("listings/edit", edit, owner).catch((error: unknown) => {
      // A 4xx is a clear no: this save changed nothing, so the state before it returns. That may
      // itself be an older unanswered save, which can still arrive. Other failures leave open
      // whether the server has written the edit.
      if (statusOf(error) >= 400 && statusOf(error) < 500) {
        unanswered = earlier;
        changesIn.refused();
      }
      throw error;
    });
    // The reply overrides the fields it names and the row keeps the others. A reply that is no
    // record changes nothing.
    const merge = (row: Listing) => (row.id === before.id && isRecord(reply) ? { ...row, ...reply } : row);
    // There may be no list on show. The write does nothing, since the server already has the edit.
    await shownListings(owner)?.change(
      (rows) => rows.map(merge),
      async () => undefined,
    );
    app.notice("Изменения сохранены");
    if (panel.isCurrent()) await saved(true);
  });
}
