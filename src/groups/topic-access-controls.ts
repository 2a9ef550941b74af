import { dateWithYear } from "../kit/formats";
import { elementOf, fill, html } from "../kit/html";
import { isRecord, messageOf, textOf } from "../kit/records";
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

interface Settings {
  restricted: boolean;
  members: { id: string; name: string }[];
  grants: { member: string; expiresAt: number | null }[];
}

function readSettings(reply: unknown, owner: string): Settings {
  const { access, members, grants } = isRecord(reply) ? reply : {};
  if (!Array.isArray(members) || !Array.isArray(grants)) throw new Error("Настраивает владелец канала");
  return {
    restricted: isRecord(access) && access.restricted === true,
    members: members
      .filter(isRecord)
      .map(({ id, name }) => ({ id: textOf(id), name: textOf(name) || "Участник" }))
      .filter(({ id }) => id && id !== owner),
    grants: grants.filter(isRecord).map(({ member, expiresAt }) => ({
      member: textOf(member),
      expiresAt: typeof expiresAt === "number" ? expiresAt : null,
    })),
  };
}

function content({ restricted, members, grants }: Settings) {
  const names = new Map(members.map(({ id, name }) => [id, name]));
  return html`<label><input type="checkbox" name="restricted"${restricted && html` checked`}><span>Только по разрешению владельца</span></label>
    <button class="secondary" type="button" data-configure>Сохранить доступ к теме</button>
    <h3>Ручное разрешение</h3><p class="hint">Разрешение владельца не требует автоматической оплаты.</p>
    <label>Участник для доступа к теме<select name="member">${members.map(
      ({ id, name }) => html`<option value="${id}">${name}</option>`,
    )}</select></label>
    <label>Срок доступа к теме<select name="term">${terms.map(
      ([days, label]) => html`<option value="${days}">${label}</option>`,
    )}<option value="forever">Бессрочно</option></select></label>
    <label><input type="checkbox" name="canPublish"><span>Разрешить публикации в теме</span></label>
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
  { group, owner, api, isCurrent }: Pick<TopicsPage, "group" | "owner" | "api" | "isCurrent">,
  topic: Pick<GroupTopic, "id">,
  now: () => number = Date.now,
): HTMLDetailsElement {
  const address = { group: group.id, topic: topic.id };
  const section = elementOf(
    html`<details><summary>Доступ и срок участия</summary><div class="panel"></div></details>`,
  ) as HTMLDetailsElement;
  const root = section.querySelector("div") as HTMLElement;
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const tellStatus = (text: string) => part("[role=status]").replaceChildren(text);
  const controls = () =>
    root.querySelectorAll<HTMLButtonElement | HTMLInputElement | HTMLSelectElement>("[name], button");
  let settings: Settings | null = null;
  let isBusy = false;

  async function load(): Promise<void> {
    settings = readSettings(await api(`/topics/topic-access?${new URLSearchParams(address)}`), owner);
    if (isCurrent()) fill(root, content(settings));
  }

  /** Runs one action at a time, with all controls disabled. */
  async function run(text: string, work: () => Promise<void>, done: string): Promise<void> {
    if (isBusy || !isCurrent()) return;
    isBusy = true;
    for (const control of controls()) control.disabled = true;
    tellStatus(text);
    const said = await work().then(() => done, messageOf);
    isBusy = false;
    if (!isCurrent()) return;
    for (const control of controls()) control.disabled = control.matches("[data-grant]") && !settings?.members.length;
    tellStatus(said);
  }

  const change = (path: string, body: Record<string, unknown>) =>
    run(
      "Сохраняем…",
      async () => {
        await api(`/topics/topic-access/${path}`, { ...address, ...body });
        await load();
      },
      "Сохранено",
    );

  function grant(): Promise<void> | void {
    const member = part<HTMLSelectElement>("[name=member]").value;
    const term = part<HTMLSelectElement>("[name=term]").value;
    const days = terms.find(([days]) => String(days) === term)?.[0];
    const isListed = settings?.members.some(({ id }) => id === member);
    if (!isListed || (!days && term !== "forever")) return tellStatus("Выберите участника и срок");
    const canPublish = part<HTMLInputElement>("[name=canPublish]").checked;
    return change("grant", { member, expiresAt: days ? now() + days * dayMs : null, canPublish });
  }

  section.ontoggle = () => {
    if (!section.open || settings) return;
    fill(root, html`<p class="hint" role="status"></p>`);
    void run("Загружаем участников и сроки…", load, "");
  };
  root.onclick = ({ target }) => {
    const button = target instanceof Element ? target.closest("button") : null;
    if (!button) return;
    const { configure, grant: isGrant, revoke } = button.dataset;
    if (configure !== undefined)
      void change("configure", { restricted: part<HTMLInputElement>("[name=restricted]").checked });
    if (isGrant !== undefined) void grant();
    if (revoke !== undefined) void change("revoke", { member: revoke });
  };
  return section;
}
