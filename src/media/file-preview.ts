import { cutText } from "../kit/cut-text";
import { elementOf, html, type Markup } from "../kit/html";
import { fallbackFileName } from "../store/attachment-file-name";
import { office } from "./office-preview";
import { previewLimit } from "./preview-body";
import type { PreviewStage } from "./preview-stage";

/** Shows the formats that a browser can display without running code from the file. */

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
/** A type that ends with "+xml" is a document, even if it begins with "audio/". */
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
 * The file in a form that is safe at an address of its own. Anybody can open that address in a tab, where a web page
 * from a stranger would run as a page of this app; so such files get the type of plain bytes.
 */
export function addressable(file: File): Blob {
  const { type } = kindOf(file);
  const isShown = type === "application/pdf" || isPicture(type) || isRecording(type);
  return file.slice(0, file.size, isShown ? type : "application/octet-stream");
}

const isPdf = async (file: File): Promise<boolean> => (await file.slice(0, 5).text()) === "%PDF-";

/** `address` is the object URL of `addressable(file)`. */
export async function previewFile(file: File, address: string, stage: PreviewStage): Promise<void> {
  const { area, tell, life } = stage;
  const { name } = file;
  const { extension, type } = kindOf(file);

  function showElement(markup: Markup, note = "", failure = ""): void {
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
    // the browser's PDF viewer doesn't work in a sandbox, so the type is fixed to PDF
    const pdf = URL.createObjectURL(file.slice(0, file.size, "application/pdf"));
    life.own(() => URL.revokeObjectURL(pdf));
    if (!life.ended)
      showElement(
        html`<iframe title="PDF" src="${pdf}"></iframe>`,
        " · Если PDF не отображается, сохраните его и откройте на устройстве.",
      );
  } else if (isPicture(type))
    showElement(
      html`<img src="${address}" alt="${name}">`,
      "",
      "Изображение не поддерживается браузером. Сохраните оригинал.",
    );
  else if (isRecording(type)) {
    const player = type.startsWith("audio/")
      ? html`<audio controls controlslist="nodownload noplaybackrate" src="${address}"></audio>`
      : html`<video controls playsinline src="${address}"></video>`;
    showElement(player, "", "Кодек не поддерживается браузером. Сохраните оригинал.");
  } else if (texts.has(extension)) {
    const text = await file.text();
    if (life.ended) return;
    const block = document.createElement("pre");
    block.textContent = cutText(text, mostText);
    area.replaceChildren(block);
    tell(text.length > mostText ? `${name} · Показаны первые 500 000 символов` : name);
  } else tell(`${name} · ${unknownFormat}`);
}
