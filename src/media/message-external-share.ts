/*
 * Turns chosen messages into one payload, and later hands that payload to the browser's share
 * function. Messages are read one after another, and every downloaded attachment is taken off one
 * byte budget, so the limit holds for all of them together. Preparing is apart from sharing, so no
 * download stands between the press and the chooser. Both steps fail once the conversation is no
 * longer the current one.
 */
import { cutText } from "../kit/cut-text";
import type { Fetcher } from "../kit/request-json";
import { readMessageFile } from "./message-file";

/** Messages as another app receives them: one text, and the attachments as files. */

export interface MessageSharePayload {
  text?: string;
  files?: File[];
}

/**
 * An empty `body` adds no text and a null `media` adds no file, so a message with neither leaves
 * no trace in the payload.
 */
export interface ShareableMessage {
  deleted?: unknown;
  body: string;
  media: string | null;
  media_mime?: string;
  media_name?: string;
  filename?: string;
}

export interface MessageShareOptions<Message> {
  /** The account whose attachments are read. */
  owner: string | null;
  /** Whether the conversation, the account and the dialog are still the same. */
  isCurrent: () => boolean;
  /** The address of a message's attachment. */
  urlFor: (message: Message) => string;
  fetcher?: Fetcher;
  origin?: string;
  /** How long the connection may be silent. */
  silenceMs?: number;
}

const mostMessages = 20;
export const mostSharedBytes = 30 * 1024 * 1024;
const longestName = 180;

export const tooLargeToShare = "Выберите вложения общим размером до 30 МБ";
const unavailable = "Вложение недоступно для пересылки";

const extensions: Record<string, string> = {
  "audio/webm": "webm",
  "audio/mp4": "m4a",
  "audio/mpeg": "mp3",
  "audio/ogg": "ogg",
  "image/jpeg": "jpg",
  "image/png": "png",
  "video/mp4": "mp4",
  "application/pdf": "pdf",
};

function defaultName(position: number, mime: string): string {
  const type = mime.split(";", 1)[0]?.trim().toLowerCase() ?? "";
  // Parameters are cut off first: position 1 with "audio/webm;codecs=opus" gives
  // "Сообщение-1.webm". The own-property test keeps a type like "constructor" from finding an
  // inherited member.
  return `Сообщение-${position}.${Object.hasOwn(extensions, type) ? extensions[type] : "bin"}`;
}

/** Other apps recognise a file by its extension, so a long name is shortened before it. */
function sharedName(name: string): string {
  const plain = name.replace(/[\\/\p{Cc}\p{Cf}]/gu, "_");
  // An ending of more than 12 characters after the dot counts as part of the name. With ".jpeg",
  // 180 - 5 = 175 characters are left for the rest.
  const extension = /\.[^.]{1,12}$/.exec(plain)?.[0] ?? "";
  return cutText(plain.slice(0, plain.length - extension.length), longestName - extension.length) + extension;
}

function requireCurrent(isCurrent: () => boolean): void {
  if (!isCurrent()) throw new Error("Переписка изменилась. Выберите сообщение заново.");
}

export async function prepareMessageShare<Message extends ShareableMessage>(
  messages: readonly Message[],
  { owner, isCurrent, urlFor, fetcher, origin = location.origin, silenceMs }: MessageShareOptions<Message>,
): Promise<MessageSharePayload> {
  // A null or empty owner counts as a changed conversation, so nothing is requested without an
  // account.
  const check = () => requireCurrent(() => owner !== null && owner !== "" && isCurrent());
  check();
  if (messages.length < 1 || messages.length > mostMessages)
    throw new Error("Для внешней пересылки выберите от 1 до 20 сообщений");
  let bytesLeft = mostSharedBytes;

  async function download(address: string): Promise<Blob> {
    const url = URL.canParse(address, origin) ? new URL(address, origin) : null;
    // The request carries the account's header, so only this origin is asked. An address that
    // can't be parsed is null here and fails the same comparison.
    if (url?.origin !== origin || url.username || url.password) throw new Error("Неподдерживаемый адрес вложения");
    // The limit is what earlier files have left: after one of 20 MiB, 10 MiB remain. This needs
    // downloads that don't overlap.
    const options = { owner: owner ?? "", unavailable, check, limit: bytesLeft, silenceMs, fetcher };
    const blob = await readMessageFile(url.href, options);
    if (!blob) throw new Error(tooLargeToShare);
    bytesLeft -= blob.size;
    return blob;
  }

  const texts: string[] = [];
  const files: File[] = [];
  for (const message of messages) {
    check();
    if (message.deleted) throw new Error("Удалённое сообщение нельзя переслать");
    if (message.body) texts.push(message.body);
    if (!message.media) continue;
    const blob = await download(urlFor(message));
    check();
    const type = message.media_mime || blob.type || "application/octet-stream";
    // The position counts files, not messages: an attachment in the third message is still number
    // 1 if it is the first one.
    const name = message.media_name || message.filename || defaultName(files.length + 1, type);
    files.push(new File([blob], sharedName(name), { type }));
  }
  // Empty parts are left out entirely, because `requireChooser` takes the mere presence of `files`
  // as a need to share files.
  return { ...(texts.length > 0 && { text: texts.join("\n\n") }), ...(files.length > 0 && { files }) };
}

type Chooser = Partial<Pick<Navigator, "share" | "canShare">>;

/** Fails when this browser can't share such content with other apps. */
export function requireChooser({ files }: MessageSharePayload, chooser: Chooser = navigator): void {
  // Text needs only `share`. Files also need a `canShare` that accepts these very files, so a
  // browser without it is refused.
  if (chooser.share && (!files || chooser.canShare?.({ files }))) return;
  throw new Error(
    files
      ? "Этот вариант приложения не поддерживает пересылку файлов. Сохраните вложение и прикрепите его в нужном мессенджере."
      : "Этот вариант приложения не поддерживает пересылку. Скопируйте текст и вставьте его в нужном мессенджере.",
  );
}

export interface SystemShareOptions {
  isCurrent: () => boolean;
  navigatorObject?: Chooser;
}

/** It has to be called directly from a press: otherwise the system doesn't open its chooser. */
export async function sharePreparedMessage(
  payload: MessageSharePayload,
  { isCurrent, navigatorObject = navigator }: SystemShareOptions,
): Promise<void> {
  requireCurrent(isCurrent);
  requireChooser(payload, navigatorObject);
  // Nothing is awaited before this call, so it still belongs to the press.
  await navigatorObject.share?.(payload);
}
