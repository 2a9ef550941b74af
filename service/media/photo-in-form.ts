import { textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import { addFile } from "./files";
import { needSpace } from "./storage";

/** Photos that arrive as text inside a form. They are stored and sent as files. */

const mostLetters = 700_000;
const addressOf = "/api/files/";

export interface SentPhoto {
  account: string;
  /** A new photo, the address of the current one, or nothing. */
  value: unknown;
  /** The id of the current file. */
  known: string | null;
  name: string;
}

/** Stores the photo and returns its file; null when there is no photo. */
export function keepPhoto(service: Service, { account, value, known, name }: SentPhoto): string | null {
  const text = textOf(value, mostLetters, () => new Refusal(422, "Выберите менее крупное фото"));
  if (!text) return null;
  if (known && text === addressOf + known) return known;
  const [, mime = "", code = ""] = /^data:(image\/(?:jpeg|png|webp));base64,([A-Za-z0-9+/]+=*)$/.exec(text) ?? [];
  if (!code) throw new Refusal(422, "Фото недоступно. Выберите его ещё раз.");
  const bytes = Buffer.from(code, "base64");
  needSpace(service, account, bytes.length);
  return addFile(service, account, bytes, { name, mime });
}

/** Releases the old file when another one has replaced it. */
export function letPhotoGo({ run }: Service, old: string | null, next: string | null): void {
  if (old && old !== next) run("insert or ignore into unused_files (id) values (?)", old);
}
