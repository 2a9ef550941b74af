/*
 * Draws one community's page into `root` and, after an action that went through, reads and draws
 * it all again. `drawPage` flushes the former composer, reads the contents once membership is
 * "accepted", fills `root` and only then binds handlers to the new elements. Joining, approving,
 * restoring and sending pass through `act`, which runs one at a time and puts a failure in the
 * status line; saving while typing does not. The closure shares the copied `group`, the open
 * `compose` and `isBusy`. After each wait `isCurrent` decides whether the screen may still be
 * touched.
 */
import type { App } from "../app/app";
import type { FormVersion } from "../forms/form-draft";
import { followSaving } from "../forms/kept-mark";
import { tellWhenLeft } from "../forms/left-form";
import { versionList } from "../forms/version-list";
import { unheard } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { isRecord, messageOf, recordsOf } from "../kit/records";
import { head } from "../kit/screen-parts";
import { longestMessage } from "../model/longest-texts";
import {
  type ComposedMessage,
  type ComposeOptions,
  type GroupCompose,
  openDemoGroupCompose,
  versionsHint,
} from "./demo-group-compose";
import type { GroupRecord } from "./group-record";

/** The page of a demo community, which no public server has. */

export type DemoGroup = Pick<
  GroupRecord,
  "id" | "title" | "description" | "owner" | "format" | "access" | "membership"
>;

export interface DemoGroupOptions {
  root: HTMLElement;
  group: DemoGroup;
  owner: string;
  api: App["api"];
  notice: App["notice"];
  isCurrent: () => boolean;
  back: () => void | Promise<void>;
  store?: ComposeOptions["store"];
}

/**
 * `requests` is null for everyone but the owner, which leaves the section out, while an empty list
 * says that there are none. `compose` is null for those who may only read.
 */
interface Page {
  requests: string[] | null;
  messages: { name: string; body: string }[];
  compose: GroupCompose | null;
  versions: FormVersion<ComposedMessage>[];
}

const requestList = (requests: string[]): Markup =>
  html`<h2>Заявки на вступление</h2>${
    requests.length > 0
      ? html`<ul class="items">${requests.map(
          (member) =>
            html`<li class="item"><div><b>Демо-участник</b></div><button class="text-button" type="button" data-approve="${member}">Принять</button></li>`,
        )}</ul>`
      : html`<p>Новых заявок нет</p>`
  }`;

/**
 * A pending message is read-only, so that checking it sends the same text again and not an edited
 * one.
 */
const composer = ({
  value,
}: GroupCompose): Markup => html`<form data-draft><label>Сообщение<textarea name="body" required maxlength="${longestMessage}" rows="3" autocomplete="off"${value.pending && html` readonly`}>${value.body}</textarea></label>
  <button class="primary" type="submit">${value.pending ? "Проверить отправку" : "Отправить"}</button></form>`;

/**
 * Stands in for the messages while membership isn't "accepted". "pending" gets no button, so one
 * can't apply twice; null gets one, worded by `access`.
 */
function membershipPart({ membership, access }: DemoGroup): Markup {
  if (membership === "pending") return html`<p>Заявка отправлена. Переписка откроется после одобрения.</p>`;
  return html`<button class="primary" type="button" data-join>${access === "open" ? "Вступить" : "Подать заявку"}</button>`;
}

const pageOf = (
  group: DemoGroup,
  page: Page | null,
): Markup => html`${head(group.title)}<section class="demo-group panel">
  <button class="text-button" type="button" data-icon="back" data-back><span class="glyph">‹ </span>Все группы</button>
  <p class="hint">Локальная демо-группа. На рабочем сервере не публикуется.</p>
  <p>${group.access === "open" ? "Открытая: вступление без одобрения" : "Закрытая: вступление по заявке"}</p>
  <p dir="auto">${group.description}</p>
  <p role="status"></p>
  ${
    page
      ? html`${page.requests && requestList(page.requests)}<div class="demo-messages">${
          page.messages.length > 0
            ? page.messages.map(({ name, body }) => html`<p dir="auto"><b>${name}</b> ${body}</p>`)
            : html`<p>Сообщений пока нет</p>`
        }</div>${page.compose && composer(page.compose)}`
      : membershipPart(group)
  }</section>`;

/** Draws the page, and draws it again after every action. */
export async function mountDemoGroup({
  root,
  owner,
  api,
  notice,
  isCurrent,
  back,
  store,
  ...options
}: DemoGroupOptions) {
  // A copy, since joining changes `membership` here and the caller's object must stay as it was.
  const group = { ...options.group };
  const query = new URLSearchParams({ group: group.id });
  // Kept outside `readPage`, so that the next drawing can flush this composer before another is
  // opened.
  let compose: GroupCompose | null = null;
  let isBusy = false;

  async function readPage(): Promise<Page> {
    const messages = recordsOf(await api(`discussions?${query}`));
    const requests = group.owner === owner ? recordsOf(await api(`groups/requests?${query}`)) : null;
    // In a "Канал" only the owner gets a composer; in other formats each accepted member does.
    const mayWrite = group.format !== "Канал" || group.owner === owner;
    compose = mayWrite ? await openDemoGroupCompose({ owner, group: group.id, store }) : null;
    return {
      requests: requests?.map(({ user_id }) => String(user_id)) ?? null,
      messages: messages.map(({ name, body }) => ({ name: String(name), body: String(body) })),
      compose,
      versions: (await compose?.versions()) ?? [],
    };
  }

  const status = () => root.querySelector("[role=status]") as HTMLElement;

  /** Runs one action at a time, then draws the page again or shows the failure. */
  async function act(work: () => Promise<unknown>): Promise<void> {
    // An action that comes while another runs is dropped, not queued, so a double click sends one
    // request.
    if (isBusy || !isCurrent()) return;
    isBusy = true;
    try {
      await tellWhenLeft(work, { isCurrent, notice, text: `Нет подтверждения от группы «${group.title}».` });
      // Inside the `try`, so a failed reading is told in the status line, too, and the former page
      // stays.
      if (isCurrent()) await drawPage();
    } catch (error) {
      if (isCurrent()) status().textContent = messageOf(error);
    } finally {
      isBusy = false;
    }
  }

  // Finds the buttons that are on the page now, so it has to run after `fill`. When none match it
  // does nothing, and "join" can be bound on a member's page, too.
  function bind<Kind extends HTMLElement>(name: string, work: (button: Kind) => Promise<unknown>): void {
    for (const button of root.querySelectorAll<Kind>(`[data-${name}]`)) button.onclick = () => act(() => work(button));
  }

  // `writing` is passed in, not taken from `compose`: the handlers of this form keep their own
  // composer even after `readPage` has opened the next.
  function bindForm(writing: GroupCompose, versions: Page["versions"]): void {
    const form = root.querySelector("form") as HTMLFormElement;
    const choice = versionList({
      hint: versionsHint,
      versions: versions.map(({ revision, value: { body, pending }, isCurrent }, index) => ({
        revision,
        label: `Версия ${index + 1}: ${body.slice(0, 80)}`,
        isLocked: writing.value.pending || pending,
        remove: isCurrent ? undefined : () => writing.remove(revision),
      })),
      // Goes through `act`, so the page is read and drawn again afterwards. Removing a version
      // bypasses it.
      restore: (revision) => act(() => writing.restore(revision)),
      tell: (text) => status().replaceChildren(text),
    });
    // A single version leaves nothing to choose. The list stands before the form, not in it, so
    // the lookup of the form's button below can't find one of the list's.
    if (versions.length > 1) form.before(choice);
    const [field, button] = [form.querySelector("textarea"), form.querySelector("button")] as [
      HTMLTextAreaElement,
      HTMLButtonElement,
    ];
    // Bypasses `act`: a redrawing at each key would replace the field under the cursor.
    field.oninput = () => {
      // another version can only be restored before something new is typed
      choice.disabled = true;
      followSaving(form, writing.save(field.value)).catch((error: unknown) => {
        if (isCurrent()) status().textContent = messageOf(error);
      });
    };
    form.onsubmit = async (event) => {
      event.preventDefault();
      // `isBusy` is asked here as well, because when `act` drops the call the lines after it still
      // run, and would unlock the form in the middle of the first sending.
      if (isBusy || !field.value.trim()) return;
      field.readOnly = true;
      button.disabled = true;
      await act(() =>
        writing.submit(field.value, async ({ id, body }) => {
          // `submit` calls this on its own time, and the page may have been left by then. Throwing
          // before `api` means that no request goes out.
          if (!isCurrent()) throw new Error("Группа изменилась");
          const reply = await api("discussions", { group: group.id, id, body }, owner);
          // Only the same `id` with `ok: true` confirms the message; a reply of `{ ok: true }`
          // alone counts as a failure.
          if (!isRecord(reply) || reply.ok !== true || reply.id !== id)
            throw new Error("Сервер не подтвердил сообщение");
        }),
      );
      // After a success the page was drawn anew and these elements are no longer in it. They
      // matter after a failure: the form still stands, read-only if the message is pending,
      // otherwise open for editing.
      const pending = writing.value.pending === true;
      field.readOnly = pending;
      button.disabled = false;
      button.textContent = pending ? "Проверить отправку" : "Отправить";
    };
  }

  async function drawPage(): Promise<void> {
    // Has to come before `readPage`, which opens the composer again, so that the last typed text
    // is saved by then. A failed flush doesn't stop the drawing.
    await compose?.flush().catch(unheard);
    const page = group.membership === "accepted" ? await readPage() : null;
    if (!isCurrent()) return;
    fill(root, pageOf(group, page));
    (root.querySelector("[data-back]") as HTMLElement).onclick = () => back();
    bind("join", async () => {
      const reply = await api("groups/join", { group: group.id }, owner);
      // Any reply without "accepted" counts as "pending", even a malformed one. `act` then draws
      // the page by this new value.
      group.membership = isRecord(reply) && reply.membership === "accepted" ? "accepted" : "pending";
    });
    bind("approve", ({ dataset }) => api("groups/approve", { group: group.id, member: dataset.approve }, owner));
    if (page?.compose) bindForm(page.compose, page.versions);
  }

  // The first drawing is outside `act`: there is no status line yet, so its failure rejects the
  // promise that the caller holds.
  await drawPage();
}
