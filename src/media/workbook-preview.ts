/*
 * Shows a workbook as a list of sheets above an HTML table of the stored cell values. The sheet
 * list, the relations and the shared texts are read once; each choice of a sheet then goes from
 * its relation id to a target, from there to a path in the package, and from that part to a table.
 * The stage's `life` and a ticket for each drawing are checked after reading, so a slow answer
 * can't overwrite a newer choice or a closed preview.
 */
import { elementOf, elementsOf, html, type Markup } from "../kit/html";
import { messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import { allNamed, childrenNamed, createTextLimit, type OfficePackage } from "./office-package";
import type { PreviewStage } from "./preview-stage";

const mostSheets = 100;
const mostCells = 20_000;
const mostRows = 1000;
const mostColumns = 100;

const tooManyCells = "Слишком много ячеек. Откройте оригинал.";
const note =
  "До 1 000 строк и 100 столбцов листа. Сохранённые значения; формулы не пересчитываются, даты могут отображаться числами. Полная версия — в оригинале.";

/** The folder of the workbook, against which the targets of relations are resolved. */
const folder = "http://package/xl/";

const textIn = (element: Element): string => Array.from(allNamed(element, "t"), (part) => part.textContent).join("");

async function readSharedTexts(workbook: OfficePackage): Promise<string[]> {
  const path = "xl/sharedStrings.xml";
  if (!workbook.has(path)) return [];
  // Cells refer to these texts by position, so the order and the empty entries must be kept.
  return childrenNamed((await workbook.read(path)).documentElement, "si").map(textIn);
}

/** The column of a cell: "C5" gives 2, and −1 means that none is named. */
function columnOf(cell: Element): number {
  const [letters = ""] = /^[A-Z]*/.exec(cell.getAttribute("r") ?? "") ?? [];
  // Reads the letters as digits in base 26 with A as 1: "AB" gives 1 * 26 + 2 = 28, less one is
  // 27. Without letters the sum stays 0 and the result is −1.
  return [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1;
}

function readCell(cell: Element, sharedTexts: string[]): string {
  const type = cell.getAttribute("t");
  if (type === "inlineStr") return textIn(cell);
  const value = childrenNamed(cell, "v")[0]?.textContent ?? "";
  // For type "s" the value is an index into the shared texts; an index outside the list gives an
  // empty cell.
  return type === "s" ? (sharedTexts[Number(value)] ?? "") : value;
}

function tableOf(sheet: Document, sharedTexts: string[]): Markup {
  const limited = createTextLimit(tooManyCells);
  // Runs on across all rows of the sheet. Cells beyond the last shown column count too, because
  // they are counted before they are skipped.
  let count = 0;

  function readRow(row: Element): string[] {
    const shown: string[] = [];
    for (const cell of childrenNamed(row, "c")) {
      if (++count > mostCells) throw new Error(tooManyCells);
      const column = columnOf(cell);
      if (column >= mostColumns) continue;
      // Fills the gap when cells are left out: after A, a cell in D has column 3 while one value
      // is shown, so two blanks are added first. A cell without a reference has −1, gets no blanks
      // and lands right after the previous one.
      while (shown.length < column) shown.push("");
      shown.push(limited(readCell(cell, sharedTexts)));
    }
    return shown;
  }
  const [data] = allNamed(sheet, "sheetData");
  // Cutting before mapping means that rows past the limit are never read and can't use up the cell
  // limit.
  const rows = (data ? childrenNamed(data, "row") : []).slice(0, mostRows).map(readRow);
  return html`<table>${rows.map((row) => html`<tr>${row.map((value) => html`<td>${value}</td>`)}</tr>`)}</table>`;
}

/** The path of the file to which a relation leads. */
function partPath(target: string): string {
  const address = URL.canParse(target, folder) ? new URL(target, folder).href : "";
  if (!address.startsWith(folder)) throw new Error("Неверный путь листа");
  return address.slice(new URL(folder).origin.length + 1);
}

export async function showWorkbook(file: File, workbook: OfficePackage, stage: PreviewStage): Promise<void> {
  const { area, tell, life } = stage;
  const book = await workbook.read("xl/workbook.xml");
  const relations = await workbook.read("xl/_rels/workbook.xml.rels");
  const sharedTexts = await readSharedTexts(workbook);
  if (life.ended) return;
  // External relations lead out of the package. A sheet that has only such a relation finds no
  // target later and ends in an error message.
  const inside = [...allNamed(relations, "Relationship")].filter(
    (one) => one.getAttribute("TargetMode") !== "External",
  );
  const targets = new Map(inside.map((one) => [one.getAttribute("Id"), one.getAttribute("Target")]));
  const sheets = [...allNamed(book, "sheet")];
  if (sheets.length > mostSheets) throw new Error("Больше 100 листов. Откройте оригинал.");

  const options = sheets.map((sheet, index) => html`<option value="${index}">${sheet.getAttribute("name") || "Лист"}`);
  const choice = elementOf(html`<select aria-label="Лист Excel">${options}</select>`) as HTMLSelectElement;
  const table = document.createElement("div");
  const drawings = createTickets();

  async function drawSheet(): Promise<void> {
    const drawing = drawings.take();
    const isWanted = () => !life.ended && drawing.isCurrent();
    // Emptied before reading, so a failed sheet doesn't leave the table of the previous one under
    // its error.
    table.replaceChildren();
    try {
      const sheet = sheets[Number(choice.value)];
      if (!sheet) throw new Error("Нет листов");
      // a sheet also has an `id` of its own: the one of the relation has a namespace
      const relation = [...sheet.attributes].find(({ localName, namespaceURI }) => localName === "id" && namespaceURI);
      const target = targets.get(relation?.value ?? "");
      if (!target) throw new Error("Не найден лист");
      const content = await workbook.read(partPath(target));
      if (!isWanted()) return;
      table.replaceChildren(...elementsOf(tableOf(content, sharedTexts)));
      tell(`${file.name} · ${note}`);
    } catch (error) {
      // The failure of an outdated drawing stays silent, since the status now belongs to a newer
      // choice.
      if (isWanted()) tell(messageOf(error));
    }
  }
  choice.onchange = drawSheet;
  area.replaceChildren(choice, table);
  // Draws the sheet selected at first. Errors of a single sheet are told on the stage, while those
  // thrown before this point reject to the caller.
  await drawSheet();
}
