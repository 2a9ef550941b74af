import { sendingMs, withDeadline } from "../kit/deadline";
import { reportFault } from "../kit/faults";
import { isId } from "../kit/ids";
import { isRecord } from "../kit/records";
import { readFailed } from "../kit/request-json";
import { type PublicationKind, publicationKinds } from "../model/publication";

/** How long the server may be silent after the file could have arrived. */
const silenceMs = 15_000;

const unconfirmed = () => new Error("Нет подтверждения загрузки. Файл остаётся выбранным.");

/** Uploads one file under this account, with its name if it has one; gives the id that a publication or a listing names it by. */
export async function uploadAccountFile(
  file: Blob,
  owner: string,
  { purpose }: { purpose?: PublicationKind } = {},
): Promise<string> {
  if (!owner || owner.length > 200) throw new Error("Откройте свой аккаунт перед загрузкой");
  if (purpose !== undefined && !publicationKinds.includes(purpose)) throw new Error("Неверный формат публикации");
  const headers: Record<string, string> = { "x-quilba-account": owner };
  if (file instanceof File && file.name) headers["x-file-name"] = encodeURIComponent(file.name);
  const address = `/api/upload${purpose ? `?purpose=${encodeURIComponent(purpose)}` : ""}`;
  const send = async (signal: AbortSignal) => {
    const response = await fetch(address, { method: "POST", headers, body: file, signal }).catch((error: unknown) => {
      reportFault(error);
      throw new Error(readFailed, { cause: error });
    });
    const reply: unknown = await response.json().catch(() => {
      throw unconfirmed();
    });
    return { response, reply };
  };
  const { response, reply } = await withDeadline(silenceMs + sendingMs(file.size), send, unconfirmed);
  const { id, error }: Record<string, unknown> = isRecord(reply) ? reply : {};
  if (!response.ok) {
    const text = typeof error === "string" && error ? error : "Не удалось загрузить файл";
    throw Object.assign(new Error(text), { status: response.status });
  }
  if (!isId(id)) throw unconfirmed();
  return id;
}
