/*
 * Builds a folding form that loads the permissions of one topic and sends the owner's changes. A
 * click goes through `run`, which admits one action at a time, and its requests go through `save`,
 * which lets them finish after the panel is closed. A change of a member is followed by another
 * load with the same member chosen. Loading redraws the whole form, so controls are looked up when
 * they are needed. `settings` and `permissions` come from the same reply and are replaced
 * together.
 */
import { createChanges } from "../forms/changes";
import { drawFields, readFields } from "../forms/form-fields";
import { tellWhenLeft } from "../forms/left-form";
import { isEditedField } from "../kit/edited-forms";
import { dateWithYear } from "../kit/formats";
import { elementOf, fill, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { isRecord, textOf } from "../kit/records";
import { failureText } from "../kit/request-json";
import { serverNow } from "../kit/server-time";
import { memberName } from "../model/person";
import type { GroupTopic, TopicsPage } from "./topic-records";

/** Lets the owner decide who may read a topic, and until when. */

const dayMs = 86_400_000;

/** A month and a year are counted in days, never by the calendar. */
const terms = [
  [1, "Сутки"],
  [2, "Двое суток"],
  [3, "Трое суток"],
  [7, "Неделя"],
  [30, "Месяц (30 дней)"],
  [365, "Год (365 дней)"],
] as const;

/**
 * What one member was given. A null `expiresAt` means without an end; a number is in milliseconds,
 * on the same scale as `now`.
 */
interface Grant {
  member: string;
  expiresAt: number | null;
  canPublish: boolean;
}

/**
 * The members leave out the owner. A grant may name somebody who isn't among the members.
 */
interface Settings {
  restricted: boolean;
  members: { id: string; name: string }[];
  grants: Grant[];
}

/**
 * Turns an unchecked reply into settings. Entries that aren't records are dropped, as are members
 * without an id; an end that isn't a number is read as null, and a flag counts as set when it is
 * exactly true.
 */
function readSettings(reply: unknown, owner: string): Settings {
  const { access, members, grants } = isRecord(reply) ? reply : {};
  // Failing here leaves `settings` as it was. After a failed first load it is still null, so
  // opening the section again makes another attempt.
  if (!Array.isArray(members) || !Array.isArray(grants)) throw new Error("Настраивает владелец канала");
  return {
    restricted: isRecord(access) && access.restricted === true,
    members: members
      .filter(isRecord)
      .map(({ id, name }) => ({ id: textOf(id), name: memberName(name) }))
      .filter(({ id }) => id && id !== owner),
    grants: grants.filter(isRecord).map(({ member, expiresAt, canPublish }) => ({
      member: textOf(member),
      expiresAt: typeof expiresAt === "number" ? expiresAt : null,
      canPublish: canPublish === true,
    })),
  };
}

/** The terms to choose from. A member who has a permission keeps its end, unless the owner chooses another one. */
function termOptions(grant: Grant | undefined) {
  // Three cases: undefined when there is no permission, which leaves the first term chosen; null
  // for a permission without an end, which selects "forever"; a number, which adds the option
  // "same" in front and selects it.
  const end = grant?.expiresAt;
  return html`${end && html`<option value="same" selected>До ${dateWithYear(end)}</option>`}${terms.map(
    ([days, label]) => html`<option value="${days}">${label}</option>`,
  )}<option value="forever"${end === null && html` selected`}>Бессрочно</option>`;
}

/**
 * Draws the form for the chosen member. It ends with an empty status line, because `run` writes
 * its result there after a load has replaced the old one.
 */
function content({ restricted, members, grants }: Settings, chosen: string | undefined) {
  const grant = grants.find(({ member }) => member === chosen);
  // Used for the list of grants, where a member whose name isn't found is shown under a general
  // word.
  const names = new Map(members.map(({ id, name }) => [id, name]));
  return html`<label><input type="checkbox" name="restricted"${restricted && html` checked`}><span>Только по разрешению владельца</span></label>
    <button class="secondary" type="button" data-configure>Сохранить доступ к теме</button>
    <h3>Ручное разрешение</h3><p class="hint">Разрешение владельца не требует автоматической оплаты.</p>
    <label>Участник для доступа к теме<select name="member">${members.map(
      ({ id, name }) => html`<option value="${id}"${id === chosen && html` selected`}>${name}</option>`,
    )}</select></label>
    <label>Срок доступа к теме<select name="term">${termOptions(grant)}</select></label>
    <label><input type="checkbox" name="canPublish"${grant?.canPublish && html` checked`}><span>Разрешить публикации в теме</span></label>
    <button class="primary" type="button" data-grant>Предоставить доступ</button>${
      members.length === 0 && html`<p class="hint">В группе пока нет других участников.</p>`
    }${
      grants.length > 0 &&
      html`<h3>Выданные разрешения</h3><ul class="items">${grants.map(
        ({ member, expiresAt }) =>
          html`<li class="item"><div><b>${names.get(member) ?? "Участник"}</b><span class="glyph"> · </span><small>${
            expiresAt === null ? "бессрочно" : `до ${dateWithYear(expiresAt)}`
          }</small></div><button class="text-button danger" type="button" data-revoke="${member}">Отозвать доступ</button></li>`,
      )}</ul>`
    }<p class="hint" role="status"></p>`;
}

/** A folded section. The members are loaded when it is opened, because a group may have thousands. */
export function mountTopicAccessControls(
  page: Pick<TopicsPage, "group" | "owner" | "api" | "change" | "isCurrent" | "isRead" | "notice">,
  topic: Pick<GroupTopic, "id" | "title">,
  now: () => number = serverNow,
): HTMLDetailsElement {
  const { group, owner, api, notice, isCurrent, isRead } = page;
  // Goes into the query of the read and into the body of each write.
  const address = { group: group.id, topic: topic.id };
  const section = elementOf(
    html`<details><summary>Доступ и срок участия</summary><form class="panel"></form></details>`,
  ) as HTMLDetailsElement;
  const root = section.querySelector("form") as HTMLFormElement;
  const part = partsOf(root);
  const tellStatus = (text: string) => part("[role=status]").replaceChildren(text);
  // A function and not a list, because a load puts new controls in place of those that `run` has
  // disabled.
  const controls = () =>
    root.querySelectorAll<HTMLButtonElement | HTMLInputElement | HTMLSelectElement>("[name], button");
  // Null until a load has succeeded, which is also how `ontoggle` knows that it still has to load.
  let settings: Settings | null = null;
  /** By member: puts what was chosen over the permission as it is now. */
  let permissions = new Map<string, ReturnType<typeof createChanges<Grant>>>();
  let isBusy = false;

  // Asks the server each time; nothing is stored here, so `overNewest` can compare without
  // redrawing the form.
  const readNewest = async () => readSettings(await api(`/topics/topic-access?${new URLSearchParams(address)}`), owner);

  // Reads the settings and redraws the form, unless the panel was closed meanwhile. Edits that
  // weren't sent are lost by this.
  async function load(chosen?: string): Promise<void> {
    const read = await readNewest();
    settings = read;
    permissions = new Map(read.grants.map((grant) => [grant.member, createChanges(grant)]));
    // Falls back to the first member when the chosen one has left, and to undefined when there are
    // no members.
    const member = read.members.find(({ id }) => id === chosen) ?? read.members[0];
    if (isCurrent()) fill(root, content(read, member?.id));
  }

  /** Runs one action at a time, with all controls disabled. */
  async function run(text: string, work: () => Promise<void>, done: string): Promise<void> {
    // A second action is dropped, not queued.
    if (isBusy || !isCurrent()) return;
    isBusy = true;
    for (const control of controls()) control.disabled = true;
    tellStatus(text);
    // A failure becomes the text to show, so `run` itself doesn't reject and its callers needn't
    // wait for it.
    const said = await work().then(() => done, failureText);
    isBusy = false;
    // `isBusy` has been released before this, so an action that ends after the closing doesn't
    // block a later one.
    if (!isCurrent()) return;
    // Looks the controls up again, as the work may have redrawn them. Without members there is
    // nobody to grant anything to, and that button stays disabled.
    for (const control of controls()) control.disabled = control.matches("[data-grant]") && !settings?.members.length;
    tellStatus(said);
  }

  const send = (path: string, body: object) => api(`/topics/topic-access/${path}`, { ...address, ...body });
  const member = () => part<HTMLSelectElement>("[name=member]").value;

  const restriction = () => part<HTMLInputElement>("[name=restricted]");

  /** Whoever closes the panel meanwhile believes that the topic is closed to the others. */
  const text = `Нет подтверждения, что доступ к теме «${topic.title}» сохранён.`;
  // `page.change` lets requests through after the panel is closed, and the notice carries a
  // failure that the status line can no longer show.
  const save = (work: () => Promise<void>) =>
    tellWhenLeft(() => page.change(work), { isCurrent: isRead, notice, text });

  async function saveRestriction(): Promise<void> {
    // Held in a variable so that the box marked as saved below is the one whose state was sent.
    const box = restriction();
    await send("configure", { restricted: box.checked });
    // The saved state becomes the default, so the box no longer counts as edited and isn't sent
    // again with the next grant.
    box.defaultChecked = box.checked;
  }

  /** Sends a change of one member. An owner who has ticked the box before means that, too. */
  async function changeMember(path: "grant" | "revoke", body: Promise<Grant> | Pick<Grant, "member">): Promise<void> {
    // Taken before any waiting, to choose the same member again after the form is redrawn.
    const chosen = member();
    await save(async () => {
      // For a grant this waits for the newest permission, so a failed read stops the change before
      // anything is written.
      const fields = await body;
      // the permission goes first: otherwise the member would lose the topic for a moment
      await Promise.all([send(path, fields), isEditedField(restriction()) && saveRestriction()]);
      drawFields(root, readFields(root));
    });
    // Outside `save` on purpose: by now the change is stored, and a failed reload must not be
    // reported as an unconfirmed one.
    await load(chosen);
  }

  /** The end of the chosen term; undefined when there is none. */
  function chosenEnd(): number | null | undefined {
    const term = part<HTMLSelectElement>("[name=term]").value;
    if (term === "forever") return null;
    // The end as it was loaded, not counted anew. Null is possible here and is a valid answer.
    if (term === "same") return settings?.grants.find((grant) => grant.member === member())?.expiresAt;
    const days = terms.find(([days]) => String(days) === term)?.[0];
    // With "7" this is now plus 7 × 86,400,000 ms. A value that matches no term gives undefined.
    return days && now() + days * dayMs;
  }

  /** The end or the right to publish may have been changed on another device; whoever has no permission yet has neither. */
  async function overNewest(chosen: Grant): Promise<Grant> {
    // Missing for a member who had no permission at the last load; then no read is made, and the
    // form's values are sent as they stand.
    const change = permissions.get(chosen.member);
    const newest = change && (await readNewest()).grants.find(({ member }) => member === chosen.member);
    // The same happens when the permission has been revoked since the load.
    return newest ? change(newest, chosen) : chosen;
  }

  function grant(): Promise<void> | void {
    const [chosen, expiresAt] = [member(), chosenEnd()];
    const isListed = settings?.members.some(({ id }) => id === chosen);
    // Compared with undefined, because null is the choice of no end and has to pass.
    if (!isListed || expiresAt === undefined) return tellStatus("Выберите участника и срок");
    const canPublish = part<HTMLInputElement>("[name=canPublish]").checked;
    // `overNewest` begins its read as the argument is evaluated, thus before `save` is entered and
    // while the panel is still open.
    return run(
      "Сохраняем…",
      () => changeMember("grant", overNewest({ member: chosen, expiresAt, canPublish })),
      "Сохранено",
    );
  }

  section.ontoggle = () => {
    // Closing does nothing, and neither does reopening a loaded section, so what was chosen in it
    // stays.
    if (!section.open || settings) return;
    // `run` needs a status line to write to, and the form has none before its first load.
    fill(root, html`<p class="hint" role="status"></p>`);
    void run("Загружаем участников и сроки…", () => load(), "");
  };
  root.onchange = ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || target.name !== "member") return;
    const grant = settings?.grants.find(({ member }) => member === target.value);
    // whoever only looks at another member has changed nothing
    for (const option of target.options) option.defaultSelected = option.selected;
    fill(part("[name=term]"), termOptions(grant));
    // Both are set: the state for the owner to see, and the default so that showing another member
    // isn't taken for an edit.
    const box = part<HTMLInputElement>("[name=canPublish]");
    box.defaultChecked = box.checked = grant?.canPublish === true;
  };
  // A submission would make the browser leave the page; saving goes through the clicks below.
  root.onsubmit = (event) => event.preventDefault();
  root.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button) return;
    // The first two attributes have no value and read as an empty string, so they are compared
    // with undefined and not tested for truth.
    const { configure, grant: isGrant, revoke: from } = button.dataset;
    if (configure !== undefined) void run("Сохраняем…", () => save(saveRestriction), "Сохранено");
    if (isGrant !== undefined) void grant();
    if (from !== undefined) void run("Сохраняем…", () => changeMember("revoke", { member: from }), "Сохранено");
  };
  return section;
}
