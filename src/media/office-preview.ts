import { fill, html } from "../kit/html";
import { allNamed, createTextLimit, type OfficePackage, openOfficePackage } from "./office-package";
import type { PreviewStage } from "./preview-stage";
import { showWorkbook } from "./workbook-preview";

const mostParagraphs = 20_000;

/** A tab or a line break within the text, in contrast to the places of tabs that a paragraph defines. */
const isGap = ({ localName, parentElement }: Element): boolean =>
  ["tab", "br", "cr"].includes(localName) && parentElement?.localName === "r";

/** Reads one line for each paragraph. A paragraph that contains others, as text boxes do, shows their text too. */
function readParagraphs(document: Document): string[] {
  const paragraphs: string[][] = [];
  const limited = createTextLimit("Слишком большой документ");

  function collectText(element: Element, within: string[][]): void {
    const text = element.localName === "t" ? element.textContent : isGap(element) && " ";
    if (text) for (const paragraph of within) paragraph.push(limited(text));
    const own: string[] = [];
    const isParagraph = element.localName === "p";
    if (isParagraph) paragraphs.push(own);
    const inside = isParagraph ? [...within, own] : within;
    for (let child = element.firstElementChild; child; child = child.nextElementSibling) collectText(child, inside);
  }
  collectText(document.documentElement, []);
  return paragraphs.map((texts) => texts.join(""));
}

async function showWordText(file: File, word: OfficePackage, { area, tell, life }: PreviewStage): Promise<void> {
  const document = await word.read("word/document.xml");
  if (life.ended) return;
  if (allNamed(document, "p").length > mostParagraphs) throw new Error("Слишком большой документ");
  fill(area, html`${readParagraphs(document).map((text) => html`<p>${text}</p>`)}`);
  tell(`${file.name} · Текст Word. Оформление, рисунки и колонтитулы смотрите в оригинале.`);
}

/** Shows the text of a Word document or the sheets of an Excel workbook. */
export async function office(file: File, extension: "docx" | "xlsx", stage: PreviewStage): Promise<void> {
  const document = await openOfficePackage(file);
  await (extension === "docx" ? showWordText : showWorkbook)(file, document, stage);
}
