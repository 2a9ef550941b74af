/*
 * Lists the requests to join a group and sends the creator's answers to the server. The first list
 * is read while the panel opens, and nothing is mounted if that yields no panel. After an answer,
 * successful or not, the list is read again and handed to the mounted cards, so what is shown
 * follows the server and not a guess made here.
 */
import type { App } from "../app/app";
import { tellWhenLeft } from "../forms/left-form";
import { openLoadedPanel } from "../forms/loaded-panel";
import { mountNearCards } from "../forms/near-cards";
import { orElse } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { isRecord, textOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { memberName } from "../model/person";

/** A request to join a group. */
interface GroupJoinRequest {
  id: string;
  name: string;
  about: string;
  note: string;
}

/**
 * A reply that isn't an array counts as an empty list. The id of a request is the id of the user
 * who asks, which the answer later sends back.
 */
function readRequests(reply: unknown): GroupJoinRequest[] {
  if (!Array.isArray(reply)) return [];
  return reply.filter(isRecord).map((row) => ({
    id: textOf(row.user_id),
    name: memberName(row.name),
    about: [textOf(row.role), textOf(row.city)].filter(Boolean).join(" · "),
    note: textOf(row.note),
  }));
}

const request = ({
  id,
  name,
  about,
  note,
}: GroupJoinRequest): Markup => html`<article class="request" data-request="${id}"><h3 dir="auto">${name}</h3>
  <p class="hint">${about}</p><p class="plain-text" dir="auto">${note}</p>
  <div class="card-actions"><button class="secondary" type="button" data-answer="accepted">Принять</button><button class="secondary danger" type="button" data-answer="rejected">Отклонить</button></div></article>`;

/** Shows the creator the requests to join, to accept or reject them. */
export async function openGroupRequests(app: App, owner: string, group: string): Promise<void> {
  const load = async () => readRequests(await app.api(`groups/requests?group=${encodeURIComponent(group)}`));
  const opened = await openLoadedPanel(app, { title: "Заявки на вступление", owner }, load);
  if (!opened) return;
  const { panel } = opened;
  // The hint has to stay directly after the list, as showRequests reaches it through
  // nextElementSibling.
  fill(panel.root, html`<div class="requests"></div><p class="hint" hidden>Новых заявок нет</p>`);
  const root = panel.root.querySelector(".requests") as HTMLElement;
  const list = mountNearCards<GroupJoinRequest>({
    root,
    scroller: panel.dialog,
    life: panel.life,
    attribute: "data-request",
    blockName: "request-block",
    // Has to give the same value that the card writes into data-request, the attribute named
    // above.
    key: ({ id }) => id,
    card: request,
  });
  function showRequests(rows: GroupJoinRequest[]): void {
    list.set(rows);
    (root.nextElementSibling as HTMLElement).hidden = rows.length > 0;
  }
  showRequests(opened.data);

  // One listener on the container serves all cards, including those that are mounted later.
  panel.life.listen(root, "click", async ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>("[data-answer]") : null;
    const row = button?.closest<HTMLElement>("[data-request]");
    if (!button || !row) return;
    const body = { group, user: row.dataset.request, status: button.dataset.answer };
    // Built before the request is sent, while the card with the name is surely at hand.
    const text = `Нет подтверждения ответа на заявку: ${row.querySelector("h3")?.textContent}.`;
    const buttons = [...(button.parentElement?.querySelectorAll("button") ?? [])];
    // Both answers of this card are locked, so that nobody accepts and rejects the same request at
    // once. Other cards stay usable.
    for (const one of buttons) one.disabled = true;
    try {
      await tellWhenLeft(() => app.api("groups/requests", body, owner), {
        isCurrent: panel.isCurrent,
        notice: app.notice,
        text,
      });
    } catch (error) {
      if (panel.isCurrent()) app.notice(failureText(error));
    }
    // also after a failure: the request may have been answered on another device
    const rows = await load().catch(orElse(null));
    // When the list can't be read, rows is null and the old cards stay.
    if (rows && panel.isCurrent()) showRequests(rows);
    // Needed when the card outlives the answer, for example after a failed request: it could not
    // be answered again otherwise.
    for (const one of buttons) one.disabled = false;
  });
}
