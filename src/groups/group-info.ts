/*
 * Shows a group with its members and, to its creator, the tools for requests, terms and
 * invitations. Both panels load their data first and stop if no panel comes back. Long lists of
 * people are left to mountNearCards, which gets a key and a card for each person and is bound to
 * the life of the panel. The ids of the loaded members pass to the second panel, which leaves
 * those people out.
 */
import type { App } from "../app/app";
import { createCopyText } from "../forms/copy-text";
import { tellWhenLeft } from "../forms/left-form";
import { openLoadedPanel } from "../forms/loaded-panel";
import { mountNearCards } from "../forms/near-cards";
import { createPeopleList } from "../forms/people-list";
import { initials } from "../kit/formats";
import { fill, html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { type NamedPerson, readNames, readPeople } from "../model/person";
import { type GroupMember, groupInfoPath, readGroupInfo } from "./group-record";

export interface OpenGroup {
  id: string;
  name: string;
  owner: string;
}

/**
 * The buttons all read the same, so each is described by the element with the member's name. The
 * signed-in account gets no button to write to itself.
 */
const member = ({ id, name, role }: GroupMember, me: string): Markup => html`<div class="item" data-member="${id}">
  <span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${initials(name)}</span>
  <div><b id="member-${id}" dir="auto">${name}</b><span class="glyph"> · </span><small>${role}</small></div>
  ${id !== me && html`<button class="icon-only" type="button" data-icon="chats" data-peer="${id}" aria-describedby="member-${id}" title="Написать лично">Написать лично</button>`}</div>`;

/** The panel of a group: its description, its members, and the tools of its creator. */
export async function openGroupInfo(app: App, owner: string, group: OpenGroup): Promise<void> {
  const opened = await openLoadedPanel(app, { title: group.name, owner }, async () =>
    readGroupInfo(await app.api(groupInfoPath(group.id))),
  );
  if (!opened) return;
  const { panel, data } = opened;
  const { group: about, members } = data;
  // Compares with the owner that the caller passed in, not with the one in the loaded answer.
  const isOwn = group.owner === owner;
  fill(
    panel.root,
    html`<p class="plain-text" dir="auto">${about.description}</p>
      ${about.rules && html`<p class="hint plain-text" dir="auto">${about.rules}</p>`}
      <h3>Участники · ${members.length}</h3><div class="members"></div>
      <p class="hint">Новый участник находит группу в каталоге и подаёт заявку. Вступление одобряет создатель.</p>
      <div class="tool-bar"><button type="button" data-icon="contact" data-add-member>Добавить участника</button>
        ${isOwn && html`<button type="button" data-icon="request" data-group-requests="${group.id}">Заявки на вступление</button><button type="button" data-icon="term" data-group-terms="${group.id}">Сроки доступа</button>`}</div>`,
  );
  mountNearCards<GroupMember>({
    root: panel.root.querySelector(".members") as HTMLElement,
    scroller: panel.dialog,
    life: panel.life,
    attribute: "data-member",
    blockName: "items",
    key: ({ id }) => id,
    card: (one) => member(one, owner),
  }).set(members);

  const add = panel.root.querySelector("[data-add-member]") as HTMLButtonElement;
  add.onclick = async () => {
    // Held until the work ends, so that a second press cannot open a second panel; `finally` frees
    // the button after a failure too.
    add.disabled = true;
    try {
      // The set is a snapshot from the loading of this panel: someone who joins later is still
      // offered until the group is opened again. Anyone but the creator gets a text to pass on
      // instead.
      if (isOwn) await openInvitations(app, owner, group.id, new Set(members.map(({ id }) => id)));
      else await createCopyText(app)(`${group.name} — найдите группу в QUILBA и подайте заявку`);
    } catch (error) {
      app.notice(messageOf(error));
    } finally {
      add.disabled = false;
    }
  };
}

/** Offers the people who are not in the group yet. */
async function openInvitations(app: App, owner: string, group: string, members: ReadonlySet<string>): Promise<void> {
  const read = (path: string) => app.api(path, undefined, owner);
  const load = async () => readPeople(await read("people"));
  const opened = await openLoadedPanel(app, { title: "Пригласить участника", owner }, load);
  if (!opened) return;
  const { panel, data: first } = opened;
  fill(
    panel.root,
    html`<p class="hint">Участник сам подтвердит приглашение.</p><div class="candidates"></div>
      <p hidden>Нет других участников</p>`,
  );
  // Found by its `hidden` attribute, so it has to be looked up before the first showing can take
  // that attribute away.
  const nobody = panel.root.querySelector("[hidden]") as HTMLElement;
  const root = panel.root.querySelector(".candidates") as HTMLElement;
  const people = createPeopleList({
    read,
    // Uses `people` and `cards`, which are constants set only after this object is built. It must
    // therefore not run before both exist, which is why `begin` is called after them.
    show(known) {
      const others = readNames(known).filter(({ id }) => id !== owner && !members.has(id));
      // An empty list proves nothing while more people can be read. If the first part holds only
      // members, the line stays hidden until the whole list is known.
      nobody.hidden = others.length > 0 || !people.isWhole();
      cards.set(others);
    },
  });
  const cards = mountNearCards<NamedPerson>({
    root,
    scroller: panel.dialog,
    life: panel.life,
    attribute: "data-invite-person",
    blockName: "choices-block",
    key: ({ id }) => id,
    card: ({ id, name }) =>
      html`<button class="choice" type="button" data-invite-person="${id}"><span class="avatar" data-peer-avatar="${id}" aria-hidden="true">${initials(name)}</span><span dir="auto">${name}</span></button>`,
    onEnd: people.readOn,
  });
  people.begin(first);

  // One listener on the container serves cards that are added later too. A press may land on the
  // avatar or the name, so the button is looked for upwards from there.
  panel.life.listen(root, "click", async ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLButtonElement>("[data-invite-person]") : null;
    if (!button) return;
    button.disabled = true;
    const invite = () => app.api("group-invite", { group, peer: button.dataset.invitePerson }, owner);
    // Put together before the request, while the card is sure to be there. The last child of the
    // button is the name; the first holds the initials.
    const text = `Нет подтверждения приглашения в группу: ${button.lastElementChild?.textContent}.`;
    try {
      await tellWhenLeft(invite, { isCurrent: panel.isCurrent, notice: app.notice, text });
      panel.close();
      app.notice("Приглашение отправлено");
    } catch (error) {
      // Once the panel has been left, the failure is not told here; tellWhenLeft has been given
      // its own text, with the name of the person.
      if (panel.isCurrent()) app.notice(failureText(error));
    } finally {
      button.disabled = false;
    }
  });
}
