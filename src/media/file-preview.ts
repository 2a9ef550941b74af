import { cutText } from "../kit/cut-text";
import { elementOf, html, type Markup } from "../kit/html";
import { previewLimit } from "../kit/preview-body";
import { fallbackFileName } from "../store/attachment-file-name";
import { office } from "./office-preview";
import type { PreviewStage } from "./preview-stage";

/** Shows what a browser can show without running anything that the file brings. */

const typesByExtension: Record<string, string> = {
  pdf: "application/pdf",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  png: "image/png",
  gif: "image/gif",
  webp: "image/webp",
  mp4: "video/mp4",
  mp3: "audio/mpeg",
  wav: "audio/wav",
  ogg: "audio/ogg",
};
const texts = new Set(["txt", "csv", "json", "md", "log"]);
const mostText = 500_000;

const isPicture = (type: string) => /^image\/(jpeg|png|gif|webp|avif|bmp)$/.test(type);
/** A type that ends with "+xml" is a page, whatever it begins with. */
const isRecording = (type: string) => /^(audio|video)\/[\w.-]+$/.test(type);

export const tooLargeToShow =
  "Встроенный просмотр — до 15 МБ. Сохраните оригинал и откройте в приложении на устройстве.";
const unknownFormat =
  "Встроенный просмотр этого формата пока не поддерживается. Сохраните файл и откройте в Word, Excel или другом подходящем приложении.";

const extensionOf = (name: string): string => name.slice(name.lastIndexOf(".") + 1).toLowerCase();

function kindOf(file: File): { extension: string; type: string } {
  const given = extensionOf(file.name);
  const extension = given === "bin" ? extensionOf(fallbackFileName(file.type)) : given;
  const type = file.type.split(";", 1)[0]?.trim().toLowerCase();
  return { extension, type: type || (typesByExtension[extension] ?? "") };
}

/**
 * The file for an address of its own, which anybody can open in a tab: there a page from a stranger would be a page of
 * this app. What the browser might run goes as plain bytes.
 */
export function addressable(file: File): Blob {
  const { type } = kindOf(file);
  const isShown = type === "application/pdf" || isPicture(type) || isRecording(type);
  return file.slice(0, file.size, isShown ? type : "application/octet-stream");
}

const isPdf = async (file: File): Promise<boolean> => (await file.slice(0, 5).text()) === "%PDF-";

/** `address` is the one of `addressable`. */
export async function previewFile(file: File, address: string, stage: PreviewStage): Promise<void> {
  const { area, tell, life } = stage;
  const { name } = file;
  const { extension, type } = kindOf(file);

  function show(markup: Markup, note = "", failure = ""): void {
    const element = elementOf(markup);
    element.onerror = () => {
      if (life.ended) return;
      area.replaceChildren();
      tell(failure);
    };
    area.replaceChildren(element);
    tell(name + note);
  }

  if (file.size > previewLimit) tell(`${name} · ${tooLargeToShow}`);
  else if (extension === "docx" || extension === "xlsx") await office(file, extension, stage);
  else if ((type === "application/pdf" || extension === "pdf") && (await isPdf(file))) {
    // the browser's own viewer doesn't run in a sandbox, and takes nothing but this type
    const pdf = URL.createObjectURL(file.slice(0, file.size, "application/pdf"));
    life.own(() => URL.revokeObjectURL(pdf));
    if (!life.ended)
      show(
        html`<iframe title="PDF" src="${pdf}"></iframe>`,
        " · Если PDF не отображается, сохраните его и откройте на устройстве.",
      );
  } else if (isPicture(type))
    show(
      html`<img src="${address}" alt="${name}">`,
      "",
      "Изображение не поддерживается браузером. Сохраните оригинал.",
    );
  else if (isRecording(type)) {
    const player = type.startsWith("audio/")
      ? html`<audio controls controlslist="nodownload noplaybackrate" src="${address}"></audio>`
      : html`<video controls playsinline src="${address}"></video>`;
    show(player, "", "Кодек не поддерживается браузером. Сохраните оригинал.");
  } else if (texts.has(extension)) {
    const text = await file.text();
    if (life.ended) return;
    const block = document.createElement("pre");
    block.textContent = cutText(text, mostText);
    area.replaceChildren(block);
    tell(text.length > mostText ? `${name} · Показаны первые 500 000 символов` : name);
  } else tell(`${name} · ${unknownFormat}`);
}
