/*
 * Checks tables of outside names, MIME types and reply headers against the file names made from
 * them; each row becomes a test of its own.
 */
import { expect, test } from "vitest";
import { fallbackFileName, responseFileName, safeFileName } from "./attachment-file-name";

// The emoji takes two UTF-16 units, so the cut at 240 splits it after 239 letters, and encoding
// turns the lone half into U+FFFD.
for (const [name, safe] of [
  ["Отчёт за май.pdf", "Отчёт за май.pdf"],
  ["../../etc/passwd", ".._.._etc_passwd"],
  ["C:\\a\u0000b\n.txt", "C:_a_b_.txt"],
  ["  .. ", null],
  [" \t ", null],
  [undefined, null],
  ["я".repeat(300), "я".repeat(240)],
  [`${"a".repeat(239)}😀`, `${"a".repeat(239)}\ufffd`],
] as const) {
  test(`${JSON.stringify(name)?.slice(0, 30)} becomes a safe name`, () => expect(safeFileName(name)).toBe(safe));
}

// "constructor" would be found on the prototype of a plain object, so the lookup must accept own
// keys only.
for (const [mime, name] of [
  ["IMAGE/JPEG; q=1", "file.jpg"],
  ["", "file.bin"],
  ["constructor", "file.bin"],
  [null, "file.bin"],
] as const) {
  test(`a file of type ${mime} is ${name}`, () => expect(fallbackFileName(mime)).toBe(name));
}

// In the third row `%E0%A4%A` can't be decoded, so the plain filename is used instead.
for (const [disposition, name] of [
  [`attachment; filename="a.txt"; filename*=UTF-8''%D0%94%D0%BE%D0%B3%D0%BE%D0%B2%D0%BE%D1%80.pdf`, "Договор.pdf"],
  [`attachment; FileName* = utf-8'ru'"b%20c.txt"`, "b c.txt"],
  [`attachment; filename*=UTF-8''%E0%A4%A; filename="a.txt"`, "a.txt"],
  [`attachment; filename="a \\"b\\"; c.txt"`, 'a "b"; c.txt'],
  ["attachment; filename=plain.txt; size=3", "plain.txt"],
  [`attachment; filename="../x"`, ".._x"],
  ["attachment", "file.png"],
  [null, "file.png"],
] as const) {
  test(`the reply header ${disposition} names ${name}`, () => {
    const headers = new Headers({ "content-type": "image/png" });
    if (disposition !== null) headers.set("content-disposition", disposition);
    expect(responseFileName({ headers })).toBe(name);
  });
}
