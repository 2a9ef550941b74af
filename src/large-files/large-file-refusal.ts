import { isRecord } from "../kit/records";

/** The error of an operation on large files: a sentence for the user, and a status like that of a server. */
export const refusal = (status: number, text: string, more: { code?: string; fileId?: string } = {}) =>
  Object.assign(new Error(text), { status, ...more });

export const otherFile = () => refusal(409, "В черновике уже выбран другой файл");

export const stillReferenced = () =>
  refusal(409, "Файл ещё нужен другой записи или избранному", { code: "FILE_REFERENCED" });

/** Whether the file was only refused because something else needs it. Then it stays, and nothing has failed. */
export const isStillReferenced = (error: unknown): boolean => isRecord(error) && error.code === "FILE_REFERENCED";
