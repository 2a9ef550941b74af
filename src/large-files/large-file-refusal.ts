import { isRecord } from "../kit/records";

/** What an operation on large files fails with: a sentence for the user, and a status like that of a server. */
export const refusal = (status: number, text: string, more: { code?: string; fileId?: string } = {}) =>
  Object.assign(new Error(text), { status, ...more });

export const otherFile = () => refusal(409, "В черновике уже выбран другой файл");

export const stillReferenced = () =>
  refusal(409, "Файл ещё нужен другой записи или избранному", { code: "FILE_REFERENCED" });

/** Somebody else needs the file: a reason to leave it, not a failure. */
export const isStillReferenced = (error: unknown): boolean => isRecord(error) && error.code === "FILE_REFERENCED";
