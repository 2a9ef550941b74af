import { NotSentError, openFormDraft, sendingFailure } from "../forms/form-draft";
import type { Panel } from "../forms/panel";
import { fill, html, type Markup } from "../kit/html";
import { isId, uuid } from "../kit/ids";
import { isRecord, messageOf, textOf } from "../kit/records";
import { createRounds } from "../kit/rounds";
import { bytesDigest } from "../kit/text-digest";
import { type FileRecord, fileRecord, readFileRecord, SMALL_ATTACHMENT_BYTES } from "../store/kept-file";
import * as offlineStore from "../store/offline-store";
import {
  type ChannelPostActions,
  type ChannelPublicationQueue,
  normalizePublicationActions,
  type PublicationReceipt,
  publicationTrouble,
} from "./channel-publication";
import { publicationFolder, publicationTarget, removeLostFiles, whileNaming } from "./publication-files";

/** «Новая публикация»: what it holds is on the device from the first letter on, and stays there until it stands. */

export interface ChannelPublicationDraft {
  /** Also of the post. */
  id: string;
  body: string;
  /** Handed over: it must not change until it has come to its end. */
  pending: boolean;
  actions: ChannelPostActions;
  attachment?: FileRecord & { path: string };
}

export interface PublicationPoll {
  id: string;
  question: string;
}

export interface ChannelPublicationFormOptions {
  panel: Pick<Panel, "root" | "owner" | "isCurrent">;
  group: string;
  publisher: ChannelPublicationQueue;
  /** Those that still can be answered. */
  polls?: readonly PublicationPoll[];
  /** Makes what was chosen small enough to be sent. */
  prepareFile?: (file: File) => Promise<File>;
  onPublished?: (receipt: PublicationReceipt, post: string) => void;
  store?: offlineStore.OfflineStore;
}

const mostCharacters = 4000;

const buttons = [
  ["comments", "Комментарии"],
  ["discuss", "Обсудить"],
  ["question", "Задать вопрос"],
  ["direct", "Написать в директ"],
] as const;

const newDraft = (): ChannelPublicationDraft => ({
  id: uuid(),
  body: "",
  pending: false,
  actions: { comments: false, discuss: false, question: false, direct: false, pollId: null },
});

function readDraft(value: unknown): ChannelPublicationDraft {
  const isWhole =
    isRecord(value) &&
    isId(value.id) &&
    typeof value.body === "string" &&
    value.body.length <= mostCharacters &&
    typeof value.pending === "boolean";
  if (!isWhole) throw new Error("Черновик публикации повреждён");
  const { id, body, pending, attachment } = value as unknown as ChannelPublicationDraft;
  const actions = normalizePublicationActions(value.actions);
  if (!isRecord(attachment)) return { id, body, pending, actions };
  return { id, body, pending, actions, attachment: { path: textOf(attachment.path), ...readFileRecord(attachment) } };
}

const savedFile = ({ attachment }: ChannelPublicationDraft) =>
  attachment ? `Сохранено вложение: ${attachment.name}` : "";

function formMarkup(draft: ChannelPublicationDraft, polls: readonly PublicationPoll[]): Markup {
  const { body, actions } = draft;
  const isKnown = !actions.pollId || polls.some(({ id }) => id === actions.pollId);
  const choices = isKnown ? polls : [...polls, { id: actions.pollId ?? "", question: "Ранее выбранный опрос" }];
  return html`<form data-draft>
    <h3 class="unseen">Новая публикация</h3>
    <label>Текст публикации<textarea name="body" maxlength="${mostCharacters}" rows="5" autocomplete="off" dir="auto">
${body}</textarea></label>
    <label class="file-field" data-icon="clip">Фото, видео или файл<input type="file"></label><p class="hint" role="status" data-file>${savedFile(draft)}</p>
    <fieldset><legend>Кнопки под публикацией</legend><div class="ticks">${buttons.map(
      ([name, label]) =>
        html`<label><input type="checkbox" name="${name}"${actions[name] && html` checked`}><span>${label}</span></label>`,
    )}</div>
      <label>Опрос<select name="pollId" autocomplete="off"><option value="">Без опроса</option>${choices.map(
        ({ id, question }) =>
          html`<option value="${id}"${id === actions.pollId && html` selected`}>${question}</option>`,
      )}</select></label></fieldset>
    <p class="hint" role="status" data-state></p>
    <button type="submit"></button>
  </form>`;
}

/** Nothing when the panel is closed meanwhile. `flush` waits for what was typed last. */
export async function mountChannelPublicationForm({
  panel,
  group,
  publisher,
  polls = [],
  prepareFile = async (file) => file,
  onPublished = () => undefined,
  store = offlineStore,
}: ChannelPublicationFormOptions): Promise<{ flush: () => Promise<void> } | undefined> {
  const { root, owner, isCurrent } = panel;
  if (!isCurrent()) return undefined;
  const draft = await openFormDraft<ChannelPublicationDraft>({
    owner,
    scope: "group",
    target: publicationTarget(group),
    maxLength: 8000,
    read: readDraft,
    renew: (value) => ({ ...value, id: uuid() }),
    freezes: true,
    isCurrent,
    onRenewed: (value) => {
      current = value;
    },
    store,
  });
  if (!isCurrent()) return undefined;
  let current = draft.value ?? newDraft();
  const sweep = () => void removeLostFiles(store, owner).catch(() => undefined);
  sweep();

  fill(root, formMarkup(current, polls));
  const part = <Kind extends HTMLElement>(selector: string) => root.querySelector(selector) as Kind;
  const form = part<HTMLFormElement>("form");
  const text = part<HTMLTextAreaElement>("textarea");
  const chooser = part<HTMLInputElement>("[type=file]");
  const poll = part<HTMLSelectElement>("select");
  const submit = part<HTMLButtonElement>("[type=submit]");
  let isBusy = false;
  let isPublished = false;

  function tell(line: "file" | "state", words: string, isTrouble = false): void {
    const element = part(`[data-${line}]`);
    element.textContent = words;
    element.className = isTrouble ? "form-error error" : "hint";
  }

  function paint(): void {
    const isFrozen = isBusy || isPublished || current.pending;
    for (const field of [text, chooser, poll, ...root.querySelectorAll<HTMLInputElement>("[type=checkbox]")])
      field.disabled = isFrozen;
    text.required = !current.attachment;
    submit.disabled = isBusy || isPublished;
    const waiting = current.pending ? "Продолжить публикацию" : "Опубликовать";
    submit.textContent = isPublished ? "Опубликовано" : isBusy ? "Отправляем…" : waiting;
  }

  const snapshot = (): ChannelPublicationDraft => {
    const isOn = (name: string) => part<HTMLInputElement>(`[name=${name}]`).checked;
    const [comments, discuss, question, direct] = buttons.map(([name]) => isOn(name)) as [
      boolean,
      boolean,
      boolean,
      boolean,
    ];
    return {
      ...current,
      body: text.value,
      actions: { comments, discuss, question, direct, pollId: poll.value || null },
    };
  };

  /** Of quick typing only the newest text is written. */
  const saveTyped = createRounds(async () => {
    if (isBusy || current.pending) return;
    current = await draft.save(snapshot());
  });

  form.addEventListener("input", async ({ target }) => {
    if (target === chooser || isBusy || current.pending) return;
    tell("state", "Сохраняем черновик…");
    try {
      await saveTyped();
      if (!isBusy) tell("state", "Черновик сохранён");
    } catch (error) {
      if (!isBusy) tell("state", messageOf(error), true);
    }
  });

  async function keepFile(chosen: File): Promise<void> {
    // a film takes its time
    current = await draft.save(snapshot());
    const file = await prepareFile(chosen);
    if (!isCurrent()) return;
    if (file.size === 0 || file.size > SMALL_ATTACHMENT_BYTES)
      throw new Error("Подготовленное вложение должно быть до 15 МиБ");
    const path = `${publicationFolder}form-media/${current.id}/${await bytesDigest(await file.arrayBuffer())}`;
    await whileNaming(owner, async () => {
      const { epoch } = await store.offlineIdentity();
      if (!isCurrent() || !(await store.saveBlobSnapshot(owner, path, file, epoch, "strict")))
        throw new Error("Не удалось сохранить вложение");
      current = await draft.save({ ...snapshot(), attachment: { path, ...fileRecord(file) } });
    });
    tell("file", savedFile(current));
  }

  chooser.addEventListener("change", async () => {
    const file = chooser.files?.[0];
    if (!file || isBusy || current.pending) return;
    isBusy = true;
    paint();
    tell("file", "Подготавливаем и сохраняем вложение. Не закрывайте окно…");
    try {
      await keepFile(file);
    } catch (error) {
      tell("file", messageOf(error), true);
    }
    // the same file can be chosen again
    chooser.value = "";
    isBusy = false;
    paint();
  });

  async function readFile({ attachment }: ChannelPublicationDraft): Promise<File | null> {
    if (!attachment) return null;
    const bytes = (await store.loadSnapshot(owner, attachment.path))?.value;
    if (!(bytes instanceof Blob)) throw new Error("Сохранённое вложение недоступно");
    return new File([bytes], attachment.name, { type: bytes.type });
  }

  async function publish(value: ChannelPublicationDraft, isRepeat: boolean): Promise<PublicationReceipt> {
    const { id, body, actions } = value;
    const isMeant = (key: string) => key === JSON.stringify([group, id]);
    if (!isRepeat || !(await publisher.list(owner)).some(({ key }) => isMeant(key))) {
      try {
        await publisher.enqueue(owner, { group, message: { id, body }, actions, file: await readFile(value) });
      } catch (error) {
        throw sendingFailure(error) === "taken" ? error : new NotSentError(messageOf(error));
      }
    }
    if (isCurrent()) tell("state", "Публикуем материал и подключаем кнопки…");
    return publisher.send(owner, group, id);
  }

  form.addEventListener("submit", async (event) => {
    event.preventDefault();
    if (isBusy || isPublished || !isCurrent()) return;
    const next = snapshot();
    const isRepeat = current.pending;
    isBusy = true;
    paint();
    tell("state", "Сохраняем публикацию и выбранные кнопки…");
    try {
      const receipt = await draft.submit(next, (value) => publish(value, isRepeat));
      sweep();
      if (!isCurrent()) return;
      isPublished = true;
      tell("state", publicationTrouble(receipt) || "Публикация размещена");
      onPublished(receipt, next.id);
    } catch (error) {
      current = draft.value ?? next;
      if (isCurrent()) tell("state", `Отправка приостановлена. ${messageOf(error)}`, true);
    } finally {
      isBusy = false;
      paint();
    }
  });

  paint();
  if (draft.hasVersions) tell("state", "Есть сохранённые версии черновика. Перед отправкой проверьте текст.");
  return { flush: draft.flush };
}
