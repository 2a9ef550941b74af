import { createProfileNeed } from "../account/profile-need";
import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { openPanel } from "../forms/panel";
import { html, type Markup } from "../kit/html";
import type { Lifetime } from "../kit/lifetime";
import { onDemand } from "../kit/on-demand";
import { statusOf } from "../kit/records";
import { head, showEmpty } from "../kit/screen-parts";
import { createTickets } from "../kit/ticket";
import { createSearchScreen } from "../territory/search-screen";
import { accessEnded, type ForumPage, type ForumReading, openForumPage, readForum } from "./forum-page";
import { openGroupInfo } from "./group-info";
import { type GroupFormat, type GroupRecord, readGroups } from "./group-record";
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

/** The catalogue of communities, the ways to join one, and the pages of forums. The others open as conversations. */
export function openSection(app: App) {
  const { state, api, route } = app;
  const { needProfile } = createProfileNeed(app);
  const openings = createTickets();
  let forum: ForumPage | null = null;
  /** What was read of the forum that is about to open. */
  let read: { group: GroupRecord; reading: ForumReading } | null = null;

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
      isCurrent: () => !life.ended && app.getOwner() === owner,
      back: () => route("groups"),
    });
    return true;
  }

  /** Finds a forum after a reload. The catalogue may lack it, as it keeps the filter of the last search. */
  async function findOwn(id: string, owner: string): Promise<GroupRecord | undefined> {
    const group = readGroups(await api("groups", undefined, owner)).find((one) => one.id === id);
    return group?.membership === "accepted" && !group.ended ? group : undefined;
  }

  async function drawForum(id: string, life: Lifetime): Promise<boolean> {
    const owner = needOwner(app);
    const group = read?.group.id === id ? read.group : (catalogue.find(id) ?? (await findOwn(id, owner)));
    if (life.ended) return true;
    if (!group) return false;
    if (group.demoOnly) return drawDemoGroup(group, owner, life);
    const reading = read?.group === group ? read.reading : await readForum(app, owner, id);
    read = null;
    if (life.ended) return true;
    catalogue.leave(life);
    const page = openForumPage(app, owner, group, reading, life);
    forum = page;
    life.own(() => {
      if (forum === page) forum = null;
    });
    return true;
  }

  /** Tells a former member, who still finds the community in the catalogue, that access has ended. */
  function tellEnded({ title, owner: creator }: GroupRecord, owner: string): void {
    openPanel(app, {
      title,
      owner,
      content: html`<p>${accessEnded}</p>
        ${creator !== owner && html`<button class="secondary" type="button" data-peer="${creator}">Написать создателю</button>`}`,
    });
  }

  /** Opens a community for one of its members. */
  async function enter(group: GroupRecord): Promise<void> {
    const owner = needOwner(app);
    const isForum = group.format === "Форум";
    if (isForum || group.ended) {
      const screen = app.takeTicket();
      const opening = openings.take();
      const isCurrent = () => screen.isCurrent() && opening.isCurrent();
      try {
        // the answer also tells whether access was renewed since the catalogue was read
        const reading = await readForum(app, owner, group.id);
        if (!isCurrent()) return;
        read = { group, reading };
      } catch (error) {
        if (statusOf(error) !== 403) throw error;
        if (isCurrent()) tellEnded(group, owner);
        return;
      }
    }
    await route(isForum ? "groups" : "chats", { chat: group.id });
  }

  async function openGroup(id: string): Promise<void> {
    if (forum?.group.id === id) return forum.refresh();
    const group = catalogue.find(id);
    if (!group) return;
    if (group.demoOnly) await route("groups", { chat: id });
    else if (group.membership === "accepted") await enter(group);
    else openJoinPanel({ app, owner: needOwner(app), needProfile, enter }, group);
  }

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
