/*
 * Provides the media of the samples. A fixed table maps each file in the samples folder to a name
 * and MIME type, and addSampleFile passes these with the file's bytes to addFile, as if the given
 * sender had uploaded them.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { addFile } from "../media/files";
import { ownFolder } from "../own-folder";
import type { Service } from "../service";

/** Names and types as the senders' devices would provide them. */
const files = {
  "lake.jpg": ["lake.jpg", "image/jpeg"],
  "lights.jpg": ["lights.jpg", "image/jpeg"],
  "chair.jpg": ["chair.jpg", "image/jpeg"],
  "chair-back.jpg": ["chair-back.jpg", "image/jpeg"],
  "chair-side.jpg": ["chair-side.jpg", "image/jpeg"],
  "cream.jpg": ["cream.jpg", "image/jpeg"],
  "flat.jpg": ["flat.jpg", "image/jpeg"],
  "table.jpg": ["table.jpg", "image/jpeg"],
  "snow.webm": ["snow.webm", "video/webm"],
  "train.webm": ["train.webm", "video/webm"],
  "tickets.pdf": ["Билеты до Приозерска.pdf", "application/pdf"],
  "contract.docx": [
    "Договор аренды зала.docx",
    "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  ],
  "food.xlsx": ["Раскладка по дням.xlsx", "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet"],
} as const;

export type SampleFile = keyof typeof files;

export const sampleBytes = (file: SampleFile): Buffer => readFileSync(join(ownFolder("samples"), file));

/**
 * Returns what addFile returns, which the callers store as the reference to the file. The name may
 * differ from the one on disk: tickets.pdf becomes "Билеты до Приозерска.pdf".
 */
export function addSampleFile(service: Service, sender: string, file: SampleFile): string {
  const [name, mime] = files[file];
  return addFile(service, sender, sampleBytes(file), { name, mime });
}
