/*
 * Runs the preview of Word and Excel files on real samples and on small packages built in the
 * test. Each test passes `office` a file and a stage, then reads the result from the page through
 * `texts` and `rows`, and the spoken message from `said`. The refused files each aim at one limit
 * of the reader, mostly by just passing it or by lying about their size. Choosing another sheet
 * draws asynchronously, so those tests poll the table.
 */
import { afterEach, expect, test } from "vitest";
import { createLifetime } from "../kit/lifetime";
import { office } from "./office-preview";
import { type PackedFile, zip } from "./zip-testing";

const area = document.createElement("div");
document.body.append(area);
/**
 * The last message told by a preview. It isn't reset between tests, so a test that expects silence
 * has to empty it first.
 */
let said = "";
afterEach(() => area.replaceChildren());

/**
 * The lifetime can be passed in, so that a test can end it while the preview is still opening.
 */
const stage = (life = createLifetime()) => ({ area, life, tell: (text: string) => (said = text) });

/** Documents from other programs, see tests/media/README.md. */
async function sample(name: string, alias: string): Promise<File> {
  const reply = await fetch(new URL(`../../service/samples/${name}`, import.meta.url));
  return new File([await reply.blob()], alias);
}

const texts = (selector: string) => Array.from(area.querySelectorAll(selector), ({ textContent }) => textContent);
const rows = () => Array.from(area.querySelectorAll("tr"), (row) => Array.from(row.cells, (cell) => cell.textContent));

// The paragraphs are read in document order, so the cells of a table appear among the others, one
// line each.
test("a document of another program shows its text, that of its tables too", async () => {
  await office(await sample("contract.docx", "Договор.docx"), "docx", stage());
  expect(texts("p").slice(0, 6)).toEqual([
    "Договор аренды зала",
    "Зал на улице Баумана сдаётся с 12 по 14 декабря, ежедневно с 10:00 до 22:00.",
    "Аренда включает стулья на сорок человек, проектор и уборку.",
    "Аренда за три дня",
    "36 000 ₽",
    "Залог, вернём 15 декабря",
  ]);
  expect(said).toBe("Договор.docx · Текст Word. Оформление, рисунки и колонтитулы смотрите в оригинале.");
});

test("a workbook of another program shows one sheet at a time, with the last results of its formulas", async () => {
  await office(await sample("food.xlsx", "Раскладка.xlsx"), "xlsx", stage());
  expect(texts("option")).toEqual(["По дням", "Снаряжение"]);
  expect(rows()[1]).toEqual(["Суббота", "Гречка с тушёнкой", "5", "Тимур"]);
  expect(rows().at(-1)).toEqual(["Итого", "", "20"]);
  const choice = area.querySelector("select");
  // The value of an option is the position of its sheet, so "1" is the second. Setting it in code
  // fires no event, hence the dispatch below.
  if (choice) choice.value = "1";
  choice?.dispatchEvent(new Event("change"));
  await expect.poll(rows).toEqual([
    ["Вещь", "Вес, кг"],
    ["Котёл", "1.4"],
    ["Палатка на четверых", "4.2"],
  ]);
});

/**
 * Any namespace will do, since the reader compares local names only, but the prefix must be
 * declared or the XML parser reports an error.
 */
const wordOf = (body: string): PackedFile => ({
  path: "word/document.xml",
  content: `<w:document xmlns:w="w">${body}</w:document>`,
});
const paragraph = "<w:p><w:r><w:t>а</w:t></w:r></w:p>";
/**
 * Zeros pack extremely well, so a huge part makes a tiny file.
 */
const megabytes = (count: number) => new Uint8Array(count * 1024 * 1024);

// An empty package opens, and only then lacks its main part. 3001 entries are one over the limit,
// and the stated 40 MB is refused before unpacking. A part that claims 100 bytes passes both size
// checks, so only the limit during unpacking, 8 MB, can stop it. The 4000 nested paragraphs are
// few enough to pass the count, but each would repeat the 100,000 letters of the innermost: the
// text limit of 8,388,608 characters is passed at the 84th copy.
test.each<[string, PackedFile[], string]>([
  ["no package at all", [], "Не найдена часть документа"],
  [
    "too many entries",
    Array.from({ length: 3001 }, (_, at) => ({ path: `${at}`, content: "", isStored: true })),
    "Слишком сложный документ. Откройте оригинал на устройстве.",
  ],
  [
    "too large by its own word",
    [wordOf(paragraph), { path: "a", content: "", saidSize: 40 * 1024 * 1024 }],
    "Распакованный документ больше 32 МБ. Откройте оригинал на устройстве.",
  ],
  [
    "a part that is larger than it says",
    [{ path: "word/document.xml", content: megabytes(64), saidSize: 100 }],
    "Часть документа слишком велика",
  ],
  [
    "the same, not even packed",
    [{ path: "word/document.xml", content: megabytes(9), saidSize: 100, isStored: true }],
    "Часть документа слишком велика",
  ],
  [
    "entities that grow",
    [{ path: "word/document.xml", content: '<!doctype a [<!ENTITY b "bbbb">]><a>&b;</a>' }],
    "Неподдерживаемая структура документа",
  ],
  ["broken markup", [{ path: "word/document.xml", content: "<a><b></a>" }], "Документ повреждён"],
  ["one paragraph too many", [wordOf(paragraph.repeat(20_001))], "Слишком большой документ"],
  [
    "a text that stands in thousands of paragraphs at once",
    [wordOf(`${"<w:p>".repeat(4000)}<w:t>${"а".repeat(100_000)}</w:t>${"</w:p>".repeat(4000)}`)],
    "Слишком большой документ",
  ],
])("a hostile document is refused: %s", async (_, files, message) => {
  await expect(office(await zip(files), "docx", stage())).rejects.toThrow(message);
  // A refusal comes before anything is drawn, so no half of a document stays on the page.
  expect(area.childElementCount).toBe(0);
});

test("what is no package, or is cut off, is called damaged", async () => {
  const whole = await zip([wordOf(paragraph)]);
  const locked = "Файл повреждён или защищён паролем";
  // The end record of a ZIP takes at least 22 bytes, so a cut of 30 removes it. A cut of 9 at the
  // front keeps it, but the offsets it relies on no longer fit.
  for (const part of [new Blob(["text"]), whole.slice(0, whole.size - 30), whole.slice(9)])
    await expect(office(new File([part], "a.docx"), "docx", stage())).rejects.toThrow(locked);
});

// The box counts as two paragraphs, its own and the inner one; with 19,998 more that makes exactly
// 20,000, the most that is allowed. The outer line comes first because a paragraph is listed
// before its children are visited.
test("the text of a box stands in its own line and in the line that holds it; 20 000 lines are shown", async () => {
  const box = "<w:p><w:t>до </w:t><w:p><w:t>внутри</w:t></w:p><w:t> после</w:t></w:p>";
  await office(await zip([wordOf(box + paragraph.repeat(19_998))]), "docx", stage());
  expect(texts("p").slice(0, 3)).toEqual(["до внутри после", "внутри", "а"]);
  expect(texts("p")).toHaveLength(20_000);
});

/**
 * The workbook binds `r` to this namespace; `r:id` then links a sheet to the relation that holds
 * its path.
 */
const relations = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";

test("a tab and a line break part words, the places of tabs don't", async () => {
  // This tab lies in `w:tabs`, not in a run, so it adds no space before the price. The tab and the
  // break inside the run add one space each.
  const places = '<w:pPr><w:tabs><w:tab w:val="left"/></w:tabs></w:pPr>';
  const line = "<w:r><w:t>Цена</w:t><w:tab/><w:t>1000</w:t><w:br/><w:t>рублей</w:t></w:r>";
  await office(await zip([wordOf(`<w:p>${places}${line}</w:p>`)]), "docx", stage());
  expect(texts("p")).toEqual(["Цена 1000 рублей"]);
});

/** A workbook with these sheets: each is the markup of its rows, or a relation. */
const workbook = (sheets: (string | { target: string; mode?: string })[], sharedTexts?: string) =>
  zip([
    {
      path: "xl/workbook.xml",
      content: `<workbook xmlns:r="${relations}"><sheets>${sheets.map((_, at) => `<sheet id="x" r:id="r${at}"/>`).join("")}</sheets></workbook>`,
    },
    {
      path: "xl/_rels/workbook.xml.rels",
      content: `<Relationships>${sheets
        .map((sheet, at) => {
          const { target, mode = "Internal" } = typeof sheet === "string" ? { target: `sheets/${at}.xml` } : sheet;
          return `<Relationship Id="r${at}" Target="${target}" TargetMode="${mode}"/>`;
        })
        .join("")}</Relationships>`,
    },
    ...sheets.map((sheet, at) => ({
      path: `xl/sheets/${at}.xml`,
      content: `<worksheet><sheetData>${sheet}</sheetData></worksheet>`,
    })),
    ...(sharedTexts ? [{ path: "xl/sharedStrings.xml", content: `<sst>${sharedTexts}</sst>` }] : []),
  ]);

// "C5" puts its value third, after two empty cells. CW is column 101 (3 × 26 + 23) and isn't
// drawn. Row 9 follows directly, without empty rows in between. Shared text 0 joins its two runs,
// and the missing text 7 leaves an empty cell.
test("cells stand in their columns, and never as markup", async () => {
  const cells = `<row><c r="C5"><v>1</v></c><c r="CW5"><v>far</v></c></row><row r="9"><c r="A9" t="s"><v>0</v></c>
    <c r="B9" t="inlineStr"><is><t>&lt;img src=x onerror=alert(1)&gt;</t></is></c><c r="C9" t="s"><v>7</v></c></row>`;
  await office(await workbook([cells], "<si><r><t>два </t></r><r><t>слова</t></r></si>"), "xlsx", stage());
  expect(rows()).toEqual([
    ["", "", "1"],
    ["два слова", "<img src=x onerror=alert(1)>", ""],
  ]);
  // Without a list of shared texts the reference in A9 finds nothing, and the sheet is still
  // drawn.
  await office(await workbook([cells]), "xlsx", stage());
  expect(rows()[1]?.[0]).toBe("");
  // Of 1500 rows the first 1000 are shown; the rest is no error.
  await office(await workbook(["<row><c r='A1'/></row>".repeat(1500)]), "xlsx", stage());
  expect(rows()).toHaveLength(1000);
});

/**
 * All cells claim the same place and the same shared text, so a small file stands for a lot of
 * work: with a text of 100,000 letters, one row means 100 million characters.
 */
const thousandCells = `<row>${'<c r="A1" t="s"><v>0</v></c>'.repeat(1000)}</row>`;

// The external relation points to a path that does exist in the package, so its mode alone is what
// refuses it. Twenty rows make 20,000 cells, and the extra row adds one more.
test.each<[string, Parameters<typeof workbook>, string]>([
  ["leads out of the workbook", [[{ target: "../word/document.xml" }]], "Неверный путь листа"],
  ["leads out of the file", [[{ target: "https://elsewhere.example/xl/a.xml" }]], "Неверный путь листа"],
  ["is said to lie elsewhere", [[{ target: "sheets/0.xml", mode: "External" }]], "Не найден лист"],
  ["has too many cells", [[`${thousandCells.repeat(20)}<row><c/></row>`]], "Слишком много ячеек. Откройте оригинал."],
  [
    "shows one long text in each cell",
    [[thousandCells], `<si><t>${"а".repeat(100_000)}</t></si>`],
    "Слишком много ячеек. Откройте оригинал.",
  ],
])("a sheet that %s is not drawn, and leaves the others to be chosen", async (_, [sheets, sharedTexts], message) => {
  // The good sheet is added last, so it has position 1. A bad sheet is reported through `tell` and
  // doesn't reject `office`, in contrast to a bad package.
  await office(await workbook([...sheets, "<row><c r='A1'><v>2</v></c></row>"], sharedTexts), "xlsx", stage());
  expect(said).toBe(message);
  expect(rows()).toEqual([]);
  const choice = area.querySelector("select");
  if (choice) choice.value = "1";
  choice?.dispatchEvent(new Event("change"));
  await expect.poll(rows).toEqual([["2"]]);
});

test("more than 100 sheets are refused", async () => {
  // An empty text still makes a valid sheet without rows, so only their number is at fault.
  const sheets = Array.from({ length: 101 }, () => "");
  await expect(office(await workbook(sheets), "xlsx", stage())).rejects.toThrow(
    "Больше 100 листов. Откройте оригинал.",
  );
});

test("a file that has gone draws nothing", async () => {
  const life = createLifetime();
  said = "";
  // Both files are ready before the first opening, so `life` ends while the previews are still
  // reading them. They must then finish quietly: a rejection would fail the test as much as a
  // drawn element.
  const files = await Promise.all([zip([wordOf(paragraph)]), workbook(["<row/>"])]);
  const openings = [office(files[0], "docx", stage(life)), office(files[1], "xlsx", stage(life))];
  life.end();
  await Promise.all(openings);
  expect([area.childElementCount, said]).toEqual([0, ""]);
});
