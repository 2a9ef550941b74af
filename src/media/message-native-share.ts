import { base64 } from "../kit/base64";
import { createChain } from "../kit/chain";
import { orElse, unheard } from "../kit/faults";
import { uuid } from "../kit/ids";
import { type MessageSharePayload, mostSharedBytes, tooLargeToShare } from "./message-external-share";

/**
 * The Android shell shares files with other apps by their address, so they are first written to a cache folder. The
 * other app may read them long after the chooser has closed, so they stay there for a day.
 */

export interface NativeShareOptions {
  filesystem: QuilbaFilesystem;
  share: QuilbaShare;
  isCurrent: () => boolean;
  clock?: () => number;
  uuid?: () => string;
}

/** Content that is ready for other apps. */
export interface PreparedShare {
  /** Opens the chooser. It has to be called directly from a press. */
  send: () => Promise<void>;
  /** Removes the prepared files, unless they have been shared. */
  cancel: () => Promise<void>;
}

const folder = "quilba-message-share";
const mostBytes = 64 * 1024 * 1024;
const mostFiles = 128;
const pieceBytes = 192 * 1024;
const keptMs = 24 * 60 * 60 * 1000;

/** Shares run one after another, so that two never measure or fill the folder at the same time. */
const inFolder = createChain();

const encoder = new TextEncoder();

/** Android allows 255 bytes for a name. The unique prefix takes up to 66 of them, and a Cyrillic letter takes two. */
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
  const needCurrent = () => {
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

  /** Removes old files, and measures the rest. */
  async function takeStock(): Promise<{ bytes: number; count: number }> {
    // fails when the folder already exists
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

  async function writeFile(path: string, file: File): Promise<string> {
    await filesystem.writeFile({ path, data: "" });
    for (let start = 0; start < file.size; start += pieceBytes) {
      const piece = await file.slice(start, start + pieceBytes).arrayBuffer();
      needCurrent();
      await filesystem.appendFile({ path, data: base64(new Uint8Array(piece)) });
    }
    needCurrent();
    return (await filesystem.getUri({ path })).uri;
  }

  async function prepareFiles({ text, files = [] }: MessageSharePayload): Promise<PreparedShare> {
    needCurrent();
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
        addresses.push(await writeFile(path, file));
      }
      needCurrent();
    } catch (error) {
      await removeAll();
      throw error;
    }

    let isHandedOver = false;
    return {
      async send() {
        needCurrent();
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
    prepare: (payload: MessageSharePayload) => inFolder(() => prepareFiles(payload)),
  };
}
