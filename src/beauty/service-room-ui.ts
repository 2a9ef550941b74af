import { createFormRun } from "../forms/form-run";
import { showStatus } from "../forms/status-line";
import type { PageAccount } from "../frame/page-account";
import { openDialog } from "../kit/dialogs";
import { elementOf, fill, html } from "../kit/html";
import { isRecord, recordsOf, textOf } from "../kit/records";
import { failureText, readFailed } from "../kit/request-json";

/** In which room of its branch a service takes place: chosen with a new service, changed in a dialog later. */

export type RoomRequest = (path: string, body?: object) => Promise<unknown>;

/**
 * Requests of the cabinet or of the CRM. The server itself answers them, on a slow line, too, because what is read here is
 * written back.
 */
export const roomRequest =
  ({ api, owner }: PageAccount, office: "beauty-business" | "beauty-crm"): RoomRequest =>
  (path, body) =>
    api(`${office}/${path}`, body, owner, { serverFirst: true });

interface Room {
  id: string;
  title: string;
}

/** The room that a service has now. */
interface ServiceRoomMapping {
  /** Empty: none. */
  room: string;
  /** Sent back with a change, which is refused when somebody was faster. */
  version: unknown;
  rooms: readonly Room[];
  /** Visits still to come that have no room yet. */
  futureUnassigned: number;
  canEdit: boolean;
}

const readRooms = (rooms: unknown): Room[] =>
  recordsOf(rooms).map(({ id, title }) => ({ id: textOf(id), title: textOf(title) }));

function readMapping(reply: unknown): ServiceRoomMapping {
  if (!isRecord(reply) || !isRecord(reply.mapping)) throw new Error("Кабинет услуги не прочитан. Повторите.");
  return {
    room: textOf(reply.mapping.room),
    version: reply.mapping.version,
    rooms: readRooms(reply.rooms),
    futureUnassigned: Number(reply.futureUnassigned) || 0,
    canEdit: reply.canEdit === true,
  };
}

const noRoom = html`<option value="">Без привязки к кабинету</option>`;
const roomOptions = (rooms: readonly Room[], chosen = "") =>
  rooms.map(({ id, title }) => html`<option value="${id}"${id === chosen && html` selected`}>${title}</option>`);

/** Keeps the rooms of the chosen branch in the form of a new service. Until they are there, it can't be sent. */
export function bindNewServiceRoom(form: HTMLFormElement, business: string, request: RoomRequest) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLSelectElement;
  const [branch, room] = [field("branch"), field("room")];
  const submit = form.querySelector("button") as HTMLButtonElement;
  const line = form.querySelector("[data-room-state]") as HTMLElement;
  const retry = elementOf(
    html`<button class="text-button" type="button" hidden>Повторить загрузку кабинетов</button>`,
  ) as HTMLButtonElement;
  form.append(retry);
  let attempts = 0;
  /** The branch whose rooms stand in the form. */
  let loaded: string | undefined;

  async function reload(wanted = loaded === branch.value ? room.value : ""): Promise<void> {
    const attempt = ++attempts;
    const chosen = branch.value;
    const isCurrent = () => attempt === attempts && form.isConnected && chosen === branch.value;
    form.dataset.roomReady = "false";
    for (const control of [room, submit]) control.disabled = true;
    retry.hidden = true;
    showStatus(line, "Загружаем кабинеты филиала…");
    try {
      if (!chosen) throw new Error("Сначала добавьте филиал");
      const reply = await request(`rooms?${new URLSearchParams({ business, branch: chosen })}`);
      if (!isCurrent()) return;
      const rooms = readRooms(isRecord(reply) && reply.rooms);
      fill(room, html`${noRoom}${roomOptions(rooms)}`);
      room.value = rooms.some(({ id }) => id === wanted) ? wanted : "";
      loaded = chosen;
      form.dataset.roomReady = "true";
      room.disabled = false;
      submit.disabled = form.dataset.sending !== undefined;
      const none = "В этом филиале ещё нет кабинетов. Добавьте их в настройках CRM.";
      showStatus(line, rooms.length > 0 ? "Кабинет сохранится одновременно с услугой." : none);
    } catch (error) {
      if (!isCurrent()) return;
      showStatus(line, failureText(error, readFailed), true);
      retry.hidden = false;
    }
  }

  branch.addEventListener("change", () => void reload());
  retry.addEventListener("click", () => void reload());
  // the restored draft may name a room that isn't among the options yet
  form.addEventListener("restored", ({ detail }) => void reload(textOf(detail.room)));
  void reload();
  return {
    form,
    /** The rooms in the form are those of the branch that is chosen now. */
    ready: (): boolean => form.isConnected && loaded === branch.value && form.dataset.roomReady === "true",
    reload,
  };
}

export interface ServiceRoomOptions {
  request: RoomRequest;
  business: string;
  service: string;
  title?: string;
  /** Without a branch the room is that of the whole organisation. */
  branch?: string;
  /** The screen that has asked is still there. */
  isCurrent?: () => boolean;
  onSaved?: (reply: unknown) => void;
  /** Tells whoever has closed the dialog that its change has failed. */
  onFailed?: (text: string) => void;
}

/** Gives the dialog once it is shown; nothing when its screen was left meanwhile. */
export async function openServiceRoom({
  request,
  business,
  service,
  title = "",
  branch = "",
  isCurrent = () => true,
  onSaved = () => undefined,
  onFailed = () => undefined,
}: ServiceRoomOptions): Promise<HTMLDialogElement | undefined> {
  const place = { business, service, ...(branch && { branch }) };
  const mapping = readMapping(await request(`service-room?${new URLSearchParams(place)}`));
  if (!isCurrent()) return undefined;
  const { room: current, rooms, futureUnassigned, canEdit } = mapping;
  let { version } = mapping;
  /** The room of a save that had no answer. */
  let unanswered: string | undefined;
  const isGone = current !== "" && rooms.every(({ id }) => id !== current);
  const name = `Кабинет услуги${title && ` «${title}»`}`;

  const dialog = openDialog(html`<dialog class="salon service-room" aria-labelledby="roomTitle"><form>
    <h2 id="roomTitle">${name}</h2>
    <p>Выберите кабинет филиала, к которому относится услуга.</p>
    <label>Кабинет<select name="room" aria-label="Кабинет услуги" autocomplete="off"${!canEdit && html` disabled`}>
      ${noRoom}${isGone && html`<option value="${current}" disabled selected>Текущий кабинет недоступен</option>`}${roomOptions(rooms, current)}</select></label>
    ${futureUnassigned > 0 && html`<p class="banner">${futureUnassigned} будущих записей ещё без кабинета. При сохранении им будет назначен выбранный кабинет. При пересечении изменение отменится целиком.</p>`}
    <p class="hint">Кабинет уже назначенных записей сохраняется. Новая привязка применяется к новым записям и записям без кабинета.</p>
    <p class="form-error" role="alert"></p>
    <button type="submit">Сохранить кабинет</button>
    <button class="text-button" type="button" data-close>Закрыть</button>
  </form></dialog>`);
  const choice = dialog.querySelector("select") as HTMLSelectElement;
  const save = dialog.querySelector("[type=submit]") as HTMLButtonElement;
  const showState = () => {
    save.disabled = !canEdit || (isGone && choice.value === current);
  };
  choice.addEventListener("change", showState);
  showState();

  createFormRun((text) => onFailed(`${name}: ${text}`))(".service-room[open] form", async () => {
    if (!isCurrent()) return;
    const wanted = choice.value;
    if (unanswered !== undefined && unanswered !== wanted) {
      const now = readMapping(await request(`service-room?${new URLSearchParams(place)}`));
      // that save has arrived: the new choice builds on its version, and never on a change of somebody else
      if (now.room === unanswered) version = now.version;
    }
    unanswered = wanted;
    const reply = await request("service-room", { ...place, room: wanted || null, version });
    if (!isRecord(reply) || reply.ok !== true) throw new Error("Сохранение кабинета не подтверждено");
    if (isCurrent()) onSaved(reply);
    dialog.close();
  });
  return dialog;
}
