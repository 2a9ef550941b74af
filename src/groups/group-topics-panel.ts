/*
 * Opens the topics of a group in a panel that stays valid while the same group is on the screen.
 * Requests of the topics view go through a transport, which reports when a topic or the whole
 * group is revoked. The view is mounted on the first successful load and reused afterwards. Once
 * the group is revoked, the panel stays open with an alert, but counts as no longer current.
 */
import type { App } from "../app/app";
import { openPanel } from "../forms/panel";
import { dateWithYear } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { isRecord, messageOf, textOf } from "../kit/records";
import { claimDeviceOfPage } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import { groupInfoPath } from "./group-record";
import { createTopicAccessTransport } from "./topic-access-transport";
import type { TopicGroup } from "./topic-records";
import { mountTopics, type TopicsView } from "./topics-view";

/** The panel with the topics of a group, opened from its conversation or from the page of a forum. */

/** The name, owner and format of the group, from the chat list if possible. */
async function describe({ state, api }: App, id: string, owner: string): Promise<TopicGroup> {
  const row = state.chats.find((chat) => chat.id === id);
  if (row) return { id, title: row.name, owner: row.owner ?? "", format: row.format ?? "" };
  // right after joining, the chat list may lack the group
  const reply = await api(groupInfoPath(id), undefined, owner);
  // A reply without a group record isn't an error: the title, owner and format are then read from
  // an empty record.
  const group = isRecord(reply) && isRecord(reply.group) ? reply.group : {};
  return { id, title: textOf(group.title), owner: textOf(group.owner), format: textOf(group.format) };
}

export async function openGroupTopicsPanel(app: App, id: string): Promise<void> {
  const { state, api, notice } = app;
  const owner = app.getOwner();
  // The open group is kept in another field on the chats route than elsewhere. The panel gets the
  // same check, so it applies after opening too.
  const isThere = () => id === (state.route === "chats" ? state.chat : state.group);
  if (!owner || !isThere()) return;

  const panel = openPanel(app, {
    title: "Темы группы",
    owner,
    isThere,
    content: html`<p class="term" role="status" data-icon="term" hidden></p>
      <div class="panel" role="region" aria-label="Темы группы" tabindex="-1"></div>`,
  });
  const term = panel.root.querySelector("p") as HTMLElement;
  const root = panel.root.querySelector("div") as HTMLElement;
  // Goes from false to true once and is never reset, so a revoked panel can't come back to life;
  // the group has to be opened again.
  let isOver = false;
  let view: TopicsView | undefined;
  const isCurrent = () => !isOver && panel.isCurrent();

  function showAlert(text: string, more?: Markup): void {
    fill(root, html`<div class="empty" role="alert"><p>${text}</p>${more}</div>`);
  }

  // Null means that no term is known: the line is hidden and emptied. The 0 merely satisfies
  // dateWithYear, as the text made from it is thrown away.
  function tellTerm(until: number | null): void {
    const text = `Доступ к материалам до ${dateWithYear(until ?? 0)}. Для продления обратитесь к владельцу группы.`;
    term.hidden = until === null;
    term.replaceChildren(until === null ? "" : text);
  }

  const transport = createTopicAccessTransport({
    owner,
    group: id,
    isCurrent,
    // Expects a path that begins with "/topics" and swaps that prefix: "/topics/5" becomes
    // "group-topics/5".
    api: (path, body) => api(`group-topics${path.slice("/topics".length)}`, body, owner),
    onTopicRevoked: () => void showList(),
    onRevoked() {
      // Comes first, so that a load that fails from now on finds isCurrent false and can't draw
      // its retry button over the alert.
      isOver = true;
      transport.close();
      tellTerm(null);
      showAlert("Срок доступа закончился или доступ отозван. Подтвердите продление на сервере.");
    },
  });
  // After a revocation this calls close a second time when the panel ends, so close has to bear
  // that.
  panel.life.own(transport.close);

  /** Empties the panel at once: loading takes a while, and what was shown may no longer be readable. */
  async function showList(): Promise<void> {
    tellTerm(null);
    fill(root, html`<p class="hint" role="status">Открываем темы…</p>`);
    try {
      // A failed mount leaves view undefined, so the retry button mounts anew. After a success,
      // later calls just show the list again.
      view ??= await mountView(panel.owner);
      await view.showList();
    } catch (error) {
      if (!isCurrent()) return;
      showAlert(messageOf(error), html`<button class="secondary" type="button">Повторить</button>`);
      const button = root.querySelector("button");
      if (button) button.onclick = showList;
    }
  }

  async function mountView(owner: string): Promise<TopicsView> {
    const group = await describe(app, id, owner);
    // Awaited before the view is mounted. If it fails, nothing has been mounted, and showList
    // shows the error.
    await claimDeviceOfPage(offlineStore, app, owner);
    return mountTopics({
      root,
      scroller: panel.dialog,
      life: panel.life,
      group,
      owner,
      notice,
      isCurrent,
      api: transport.request,
      change: transport.change,
      onShown(topics, until) {
        // What is on the screen and what the transport watches are updated together, along with
        // the line about the term.
        transport.watchTopics(topics);
        tellTerm(until);
      },
    });
  }

  await showList();
}

export const openSection = (app: App) => ({
  actions: { groupTopics: (group: string) => openGroupTopicsPanel(app, group) },
});
