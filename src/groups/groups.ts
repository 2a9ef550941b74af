import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { openPanel } from "../forms/panel";
import { unheard } from "../kit/faults";
import { html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { statusOf } from "../kit/records";
import { head, showEmpty } from "../kit/screen-parts";
import { createTickets } from "../kit/ticket";
import { type InboxRow, isInboxRow } from "../model/chat-records";
import type { GroupFormat } from "../model/communities";
import { createSearchScreen } from "../territory/search-screen";
import { accessEnded, type Forum, type ForumPage, openForumPage, readForum } from "./forum-page";
import { openGroupInfo } from "./group-info";
import { type GroupRecord, readGroups } from "./group-record";
import { openGroupRequests } from "./group-requests";
import { openJoinPanel } from "./join-group";

const createButton = html`<button class="primary" type="button" data-icon="plus" data-create-group><span class="glyph">＋ </span>Создать</button>`;

const signs: Record<GroupFormat, [icon: string, glyph: string]> = {
  Канал: ["channel", "◧"],
  Форум: ["forum", "▤"],
  Чат: ["chats", "◎"],
};

function wayIn({ membership, access }: GroupRecord): string {
  if (membership === "accepted") return "Открыть";
  if (access === "open") return "Посмотреть и вступить";
  return membership === "pending" ? "Заявка на рассмотрении" : "Посмотреть и постучаться";
}

export function communityCard(group: GroupRecord, owner: string): Markup {
  const [icon, glyph] = signs[group.format];
  return html`<article class="card community" data-community="${group.id}"><span class="avatar group-avatar" data-icon="${icon}" aria-hidden="true">${glyph}</span>
    <h3 id="community-${group.id}" dir="auto">${group.title}</h3><p>${group.topic} · ${group.format}</p>
    <p class="about" dir="auto">${group.description}</p>
    <p>${[group.city, group.district].filter(Boolean).join(" · ")}</p><p>Создатель: ${group.author}</p>
    ${group.owner !== owner && html`<button class="icon-only" type="button" data-icon="chats" data-peer="${group.owner}" aria-describedby="community-${group.id}" title="Написать создателю">Написать создателю</button>`}
    <button class="secondary" type="button" data-group="${group.id}" aria-describedby="community-${group.id}">${wayIn(group)}</button></article>`;
}

/** What the chat list knows of a forum. */
const forumOf = ({ id, name, owner = "" }: InboxRow): Forum => ({
  id,
  owner,
  title: name,
  format: "Форум",
  topic: "",
  description: "",
  rules: "",
});

/** The catalogue of communities, the ways to join one, and the pages of forums. The others open as conversations. */
export function openSection(app: App) {
  const { state, api, route } = app;
  const { needProfile } = createProfileNeed(app);
  const openings = createTickets();
  let forum: ForumPage | null = null;

  /** The chat list is read every few seconds: it has a community of this account before the catalogue says so. */
  const withMembership = (group: GroupRecord): GroupRecord =>
    group.membership === "accepted" || !state.chats.some(({ id }) => id === group.id)
      ? group
      : { ...group, membership: "accepted" };

  const catalogue = createSearchScreen<GroupRecord>(app, {
    route: "groups",
    path: "groups",
    read: readGroups,
    pageSize: 100,
    className: "communities",
    attribute: "data-community",
    head: () => html`${head("Сообщества", createButton)}
      <p class="lead">Открытые сообщества доступны после вступления. Для закрытых нужна заявка и одобрение создателя.</p>`,
    card: communityCard,
    upToDate: withMembership,
    nothing: showEmpty(
      "Создайте первое сообщество",
      "Коллеги, сотрудники компании или люди с общими интересами смогут подать заявку.",
    ),
  });

  async function drawDemoGroup(group: GroupRecord, owner: string, life: Lifetime): Promise<true> {
    const { mountDemoGroup } = await onDemand(import("./demo-group-view"));
    if (life.ended) return true;
    catalogue.leave(life);
    await mountDemoGroup({
      root: app.main,
      group,
      owner,
      api,
      notice: app.notice,
      isCurrent: () => !life.ended && app.getOwner() === owner,
      back: () => route("groups"),
    });
    return true;
  }

  /** The catalogue may lack a community, as it keeps the filter of the last search. */
  const findUnfiltered = (id: string, owner: string): Promise<GroupRecord | undefined> =>
    api("groups", undefined, owner)
      .then((reply) => readGroups(reply).find((group) => group.id === id))
      .catch(unheard);

  /** An app that begins on the page of a forum has no chat list yet. */
  async function readRows(owner: string): Promise<readonly InboxRow[]> {
    if (state.chats.length > 0) return state.chats;
    const rows = await api("inbox", undefined, owner);
    return Array.isArray(rows) ? rows.filter(isInboxRow) : [];
  }

  /** The device's copy of the catalogue may be missing, or older than the membership. */
  async function findInRows(id: string, rows: Promise<readonly InboxRow[]>, group?: GroupRecord) {
    const row = (await rows).find((one) => one.id === id);
    return row && { ...forumOf(row), ...group };
  }

  async function drawForum(id: string, life: Lifetime): Promise<boolean> {
    const owner = needOwner(app);
    const rows = readRows(owner);
    // only a member whom the catalogue doesn't know has to wait for them
    rows.catch(unheard);
    const group = catalogue.find(id) ?? (await findUnfiltered(id, owner));
    if (life.ended) return true;
    if (group?.demoOnly) return drawDemoGroup(group, owner, life);
    const known = group?.membership === "accepted" ? group : await findInRows(id, rows, group);
    if (life.ended) return true;
    if (!known) return false;
    catalogue.leave(life);
    const page = openForumPage(app, owner, known, rows, life);
    forum = page;
    const readWords = async () => {
      const found = await findUnfiltered(id, owner);
      if (found && !life.ended) page.describe(found);
    };
    if (!group) life.listen(window, "quilba-online", () => void readWords(), { once: true });
    life.own(() => {
      if (forum === page) forum = null;
    });
    return true;
  }

  /** Tells a former member, who still finds the community in the catalogue, that access has ended. */
  function tellEnded(group: GroupRecord, owner: string): void {
    openPanel(app, { title: group.title, owner, content: accessEnded(group, owner) });
  }

  /** Opens a community for one of its members. */
  async function enter(group: GroupRecord): Promise<void> {
    const owner = needOwner(app);
    const isForum = group.format === "Форум";
    // the page of a forum says so itself
    if (group.ended && !isForum) {
      const screen = app.takeTicket();
      const opening = openings.take();
      const isCurrent = () => screen.isCurrent() && opening.isCurrent();
      try {
        // the answer also tells whether access was renewed since the catalogue was read
        await readForum(app, owner, group.id);
        if (!isCurrent()) return;
      } catch (error) {
        if (statusOf(error) !== 403) throw error;
        if (isCurrent()) tellEnded(group, owner);
        return;
      }
    }
    await route(isForum ? "groups" : "chats", { chat: group.id });
  }

  async function openGroup(id: string): Promise<void> {
    if (forum?.group.id === id) return void (await forum.refresh());
    const group = catalogue.find(id);
    if (!group) return;
    if (group.demoOnly) await route("groups", { chat: id });
    else if (group.membership === "accepted") await enter(group);
    else openJoinPanel({ app, owner: needOwner(app), needProfile, enter }, group);
  }

  // a new conversation may be a community whose creator has just let this person in. An app that begins with the catalogue
  // reads the chat list later, and a hidden one much later
  window.addEventListener("quilba-inbox-loaded", catalogue.redraw);
  window.addEventListener("quilba-inbox-changed", ({ detail: { before, after } }) => {
    if (before.length < after.length) catalogue.redraw();
  });

  return {
    screens: {
      async groups(life: Lifetime, isReturn?: boolean): Promise<void> {
        if (state.group && (await drawForum(state.group, life))) return;
        // Back may lead to a forum that is no longer open to this member
        state.group = null;
        await catalogue.draw(life, isReturn);
      },
    },
    actions: {
      group: openGroup,
      replyTopic: (topic: string) => forum?.reply(topic),
      async groupInfo(id: string): Promise<void> {
        const row = state.chats.find((chat) => chat.id === id);
        if (row) await openGroupInfo(app, needOwner(app), { id, name: row.name ?? "", owner: row.owner ?? "" });
      },
      groupRequests: (id: string) => openGroupRequests(app, needOwner(app), id),
    },
  };
}
