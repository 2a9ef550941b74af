import { base64 } from "../kit/base64";
import { createChain } from "../kit/chain";
import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { type MessageSharePayload, mostSharedBytes, tooLargeToShare } from "./message-external-share";

/**
 * The Android shell hands files to other apps by their address, so they lie in a folder of its cache first. The other app
 * may read them long after the chooser has closed: they stay for a day.
 */

export interface NativeShareOptions {
  filesystem: QuilbaFilesystem;
  share: QuilbaShare;
  isCurrent: () => boolean;
  clock?: () => number;
  uuid?: () => string;
}

/** What other apps can be given now. */
export interface PreparedShare {
  /** Opens the chooser; called right from a press. */
  send: () => Promise<void>;
  /** Removes what was prepared for it, as long as nobody was given it. */
  cancel: () => Promise<void>;
}

const folder = "quilba-message-share";
const mostBytes = 64 * 1024 * 1024;
const mostFiles = 128;
const pieceBytes = 192 * 1024;
const keptMs = 24 * 60 * 60 * 1000;

/** Two shares never measure or fill the folder at the same time. */
const inFolder = createChain();

const encoder = new TextEncoder();

/** Android takes names of 255 bytes, and a Cyrillic letter has two: what stands before this one has up to 66. */
function safeName(name: string): string {
  let safe = name.replace(/[^\p{L}\p{N}._-]/gu, "_").slice(-120);
  while (encoder.encode(safe).length > 189) safe = safe.slice(1);
  return safe.replace(/\p{Surrogate}/gu, "") || "file";
}

export function createNativeMessageShare({
  filesystem,
  share,
  isCurrent,
  clock = Date.now,
  uuid: newId = uuid,
}: NativeShareOptions) {
  const check = () => {
    if (!isCurrent()) throw new Error("Переписка изменилась");
  };
  const remove = (path: string) => filesystem.deleteFile({ path }).then(() => true, orElse(false));

  const isExpired = (name: string) => {
    const written = /^(\d{13})-[A-Za-z0-9-]+-/.exec(name)?.[1];
    return written !== undefined && clock() - Number(written) > keptMs;
  };

  async function sizeOf(path: string, listed: number | undefined): Promise<number> {
    const size = Number.isFinite(listed) ? Number(listed) : (await filesystem.stat({ path })).size;
    if (!Number.isFinite(size) || size < 0) throw new Error("Не удалось проверить размер временных файлов");
    return size;
  }

  /** What is left in the folder when everything old has gone. */
  async function takeStock(): Promise<{ bytes: number; count: number }> {
    // it is there already
    await filesystem.mkdir({ path: folder }).catch(unheard);
    const { files } = await filesystem.readdir({ path: folder });
    const left = { bytes: 0, count: 0 };
    for (const { name, type, size } of files) {
      if (type !== "file" || !name || /[/\\]/.test(name) || name === "." || name === "..") continue;
      const path = `${folder}/${name}`;
      if (isExpired(name) && (await remove(path))) continue;
      left.bytes += await sizeOf(path, size);
      left.count += 1;
    }
    return left;
  }

  async function write(path: string, file: File): Promise<string> {
    await filesystem.writeFile({ path, data: "" });
    for (let start = 0; start < file.size; start += pieceBytes) {
      const piece = await file.slice(start, start + pieceBytes).arrayBuffer();
      check();
      await filesystem.appendFile({ path, data: base64(new Uint8Array(piece)) });
    }
    check();
    return (await filesystem.getUri({ path })).uri;
  }

  async function prepare({ text, files = [] }: MessageSharePayload): Promise<PreparedShare> {
    check();
    const bytes = files.reduce((sum, file) => sum + file.size, 0);
    if (bytes > mostSharedBytes) throw new Error(tooLargeToShare);
    const kept = await takeStock();
    if (kept.bytes + bytes > mostBytes || kept.count + files.length > mostFiles)
      throw new Error(
        "Временный кэш пересылки заполнен. Устаревшие копии очищаются через сутки; история чатов сохранена.",
      );

    const written: string[] = [];
    const removeAll = async () => void (await Promise.all(written.map(remove)));
    const addresses: string[] = [];
    try {
      for (const [position, file] of files.entries()) {
        const path = `${folder}/${clock()}-${newId()}-${position}-${safeName(file.name)}`;
        written.push(path);
        addresses.push(await write(path, file));
      }
      check();
    } catch (error) {
      await removeAll();
      throw error;
    }

    let isHandedOver = false;
    return {
      async send() {
        check();
        isHandedOver = true;
        await share.share({
          title: "Переслать сообщение",
          ...(text !== undefined && { text }),
          ...(addresses.length > 0 && { files: addresses }),
        });
      },
      async cancel() {
        if (!isHandedOver) await removeAll();
      },
    };
  }

  return {
    cleanExpired: () => inFolder(takeStock),
    prepare: (payload: MessageSharePayload) => inFolder(() => prepare(payload)),
  };
}
