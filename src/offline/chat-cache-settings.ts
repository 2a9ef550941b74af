/*
 * Builds the section in which downloaded files are deleted in three steps: load the conversations,
 * calculate what may go, delete it. Each step runs through `act`, which lets one action run at a
 * time and shows its result only while the dialog is current. The steps share `choices`, whose
 * indexes are the checkbox values, and `plan`, the calculation that the user has seen. Any step or
 * change of the selection that makes the plan outdated drops it and hides the delete button.
 */
import { decimal } from "../kit/formats";
import { readFresh } from "../kit/fresh-read";
import { elementOf, fill, html } from "../kit/html";
import { partsOf } from "../kit/parts";
import { isRecord, messageOf } from "../kit/records";
import { createLargeChatCacheCleanup } from "../large-files/large-chat-cache-cleanup";
import type { CopyStore } from "../large-files/large-copies";
import type { OfflineIdentity } from "../store/offline-store";
import type { CacheCleanupPlan, CleanupThread } from "./chat-cache-cleanup";

export interface ChatCacheSettingsOptions {
  root: Element;
  /**
   * Owner and epoch go into the calculation, which fails once the device has moved on to another
   * identity.
   */
  identity: OfflineIdentity;
  storage: CopyStore;
  /** Whether the dialog is still open, for the same account. */
  isCurrent: () => Promise<boolean>;
  /**
   * Called after a successful deletion, provided that the dialog is still current.
   */
  onCleared: () => void;
}

type Choice = CleanupThread & { name: string };

function readChoices(rows: unknown): Choice[] {
  // The user doesn't see this text: the caller replaces it with a sentence about the connection.
  if (!Array.isArray(rows)) throw new Error("not a list");
  const choices = new Map<string, Choice>();
  for (const { scope, id, name } of rows.filter(isRecord)) {
    if ((scope !== "chat" && scope !== "group") || typeof id !== "string") continue;
    // A conversation that is listed twice keeps its first place and takes the later name.
    choices.set(`${scope}/${id}`, { scope, id, name: typeof name === "string" && name ? name : "Переписка" });
  }
  return [...choices.values()];
}

/** Explains why a large file that was sent frees no space: it is still a draft, too. */
const heldText =
  "Они есть и в «Черновиках вложений» переписки, в разделе «Большие вложения»: место освободится, когда вы удалите их там.";

/**
 * For example, 1,572,864 bytes are divided to 1.5 before formatting.
 */
const megabytes = (bytes: number): string => `${decimal(bytes / 1_048_576, 2)} МБ`;

/** The part of the storage settings in which the user deletes downloaded files of chosen conversations. */
export function mountChatCacheSettings({ root, identity, storage, isCurrent, onCleared }: ChatCacheSettingsOptions) {
  const section = elementOf(html`<section>
    <h3>Очистить кэш по чатам</h3>
    <p class="hint">Выберите переписки. Можно убрать скачанные на это устройство копии вложений. Избранное, история, неотправленные сообщения и записи сохраняются. Общие файлы и история звонков в эту очистку пока не входят. Для проверки избранного нужна связь с сервером.</p>
    <button class="secondary" type="button" data-choose>Выбрать чаты</button>
    <div data-chats></div>
    <button class="secondary" type="button" data-measure hidden>Рассчитать объём</button>
    <button class="secondary danger" type="button" data-clear hidden>Очистить выбранный кэш</button>
    <p role="status"></p>
  </section>`);
  const part = partsOf(section);
  const [choose, measure, clear] = [
    part<HTMLButtonElement>("[data-choose]"),
    part<HTMLButtonElement>("[data-measure]"),
    part<HTMLButtonElement>("[data-clear]"),
  ];
  const list = part("[data-chats]");
  const status = part("[role=status]");
  const cleanup = createLargeChatCacheCleanup({ store: storage });
  let choices: Choice[] = [];
  // Set when a result is shown, so it matches the numbers on the screen. Deleting without it does
  // nothing.
  let plan: CacheCleanupPlan | null = null;
  let isBusy = false;

  function forgetPlan(): void {
    plan = null;
    clear.hidden = true;
    status.textContent = "";
  }

  /**
   * Runs one action, while all controls are disabled. `work` answers a function that shows the result and gives the
   * status text.
   */
  async function act(waiting: string, work: () => Promise<() => string>): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    // Must be read before the controls are disabled, because the pressed button loses the focus
    // then.
    const pressed = document.activeElement;
    // This list is fixed at the start. Checkboxes that `showResult` creates are not in it and are
    // enabled from the beginning.
    const controls = section.querySelectorAll<HTMLButtonElement | HTMLInputElement>("button, input");
    for (const control of controls) control.disabled = true;
    try {
      if (!(await isCurrent())) return;
      status.textContent = waiting;
      const showResult = await work();
      // Asked again, as the dialog may have closed or the account changed during the work. The
      // result is then dropped, and neither `choices` nor `plan` is touched.
      if (await isCurrent()) status.textContent = showResult();
    } catch (error) {
      if (!(await isCurrent())) return;
      // Comes before the message, because it empties the status. After a failed deletion the user
      // has to calculate again.
      forgetPlan();
      status.textContent = messageOf(error);
    } finally {
      isBusy = false;
      for (const control of controls) control.disabled = false;
      // a button that is disabled loses the focus
      if (pressed instanceof HTMLElement && section.contains(pressed)) pressed.focus({ preventScroll: true });
    }
  }

  choose.onclick = () => {
    forgetPlan();
    return act("Загружаем список переписок…", async () => {
      // A failed request and an answer that is not a list end in the same message.
      const rows = await readFresh("inbox", identity.owner, { timeoutMs: 20_000 })
        .then(readChoices)
        .catch(() => {
          throw new Error("Не удалось проверить список чатов. Подключитесь к серверу.");
        });
      return () => {
        // Replaced together with the checkboxes: their values are indexes into this array, and the
        // calculation looks the selection up by them.
        choices = rows;
        fill(
          list,
          html`${rows.map(({ name }, index) => html`<label><input type="checkbox" value="${index}"><span dir="auto">${name}</span></label>`)}`,
        );
        measure.hidden = rows.length === 0;
        return rows.length > 0 ? "Отметьте чаты для расчёта." : "Доступных переписок нет.";
      };
    });
  };

  // The change events of the checkboxes bubble up to the list. The old numbers belong to another
  // selection, so they must not be approved any more.
  list.onchange = forgetPlan;

  measure.onclick = () => {
    forgetPlan();
    // An index that has no ticked checkbox finds null and is left out.
    const chosen = choices.filter((_, index) => list.querySelector(`[value="${index}"]:checked`));
    if (chosen.length === 0) {
      status.textContent = "Сначала выберите хотя бы один чат.";
      return undefined;
    }
    return act("Проверяем избранное и скачанные копии…", async () => {
      const found = await cleanup.plan(identity.owner, identity.epoch, chosen);
      const held = found.heldFiles > 0 ? ` Освободят место не сразу: ${found.heldFiles}. ${heldText}` : "";
      return () => {
        plan = found;
        // A plan without entries still shows its counts, but offers nothing to delete.
        clear.hidden = found.entries.length === 0;
        return `Можно убрать копий: ${found.entries.length} · примерно ${megabytes(found.bytes)}. Избранных защищено: ${found.protectedFiles}. Не удалось проверить: ${found.unknownFiles} — они останутся.${held}`;
      };
    });
  };

  clear.onclick = () => {
    const approved = plan;
    if (!approved) return undefined;
    return act("Повторно проверяем избранное…", async () => {
      // What was approved is an upper limit: `clear` checks the favourites again and may remove
      // fewer copies than were announced.
      const { removed, bytes, retainedForReferences = 0 } = await cleanup.clear(approved);
      const retained =
        retainedForReferences > 0 ? `Файлов сохранено для других записей: ${retainedForReferences}. ${heldText} ` : "";
      return () => {
        // Empties the status as well, but `act` then writes the text returned below. Another
        // deletion needs a new calculation.
        forgetPlan();
        onCleared();
        return `Убрано копий из выбранных чатов: ${removed}. Освобождено примерно ${megabytes(bytes)}. ${retained}Избранное и черновики сохранены. Для просмотра очищенных вложений понадобится повторная загрузка.`;
      };
    });
  };

  root.append(section);
  return section;
}
