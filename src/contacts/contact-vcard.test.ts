/*
 * Checks the vCard reader from three sides: single properties, the bytes of whole files, and the
 * way back from the cards that the address book writes. The first table compares complete rows, so
 * a value that lands in a wrong field also fails. Files pass through `readVcardText` before they
 * are parsed, because the charset has to be settled while they are still bytes.
 */
import { expect, test } from "vitest";
import { parseContactVcards, readVcardText } from "./contact-vcard-import";
import { contactVcard } from "./demo-contact-book";

const empty = { name: "", phone: "", email: "", comment: "", info: "" };
/**
 * The empty last string gives the card a closing line break, so another card can follow it
 * directly.
 */
const card = (...lines: string[]) => ["BEGIN:VCARD", ...lines, "END:VCARD", ""].join("\r\n");

test.each([
  ["a folded note", ["NOTE:Приходит\r\n  после\r\n\t шести"], { comment: "Приходит после шести" }],
  ["a number in a group", ["item1.TEL;type=CELL:+7 916 123-45-67"], { phone: "+7 916 123-45-67" }],
  ["the first of several numbers", ["TEL;HOME:1", "TEL;CELL:2"], { phone: "1" }],
  ["escaped signs", ["NOTE:Мёд\\, соты\\; воск\\nи \\\\ \\x"], { comment: "Мёд, соты; воск\nи \\ \\x" }],
  [
    "an address as a name",
    ["FN:Колос", "URL:https://kolos.example/?a=b"],
    { name: "Колос", info: "https://kolos.example/?a=b" },
  ],
  [
    "a name that an older Android has written",
    [
      "N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:;=D0=98=D0=B2=D0=B0=D0=BD;;;",
      "FN;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=D0=98=D0=B2=\r\n=D0=B0=D0=BD",
    ],
    { name: "Иван" },
  ],
  ["another charset", ["FN;QUOTED-PRINTABLE;CHARSET=windows-1251:=C8=E2=E0=ED"], { name: "Иван" }],
  ["a charset that nobody knows", ["FN;ENCODING=QUOTED-PRINTABLE;CHARSET=moon:=D0=98"], { name: "И" }],
  ["a line that breaks off", ["TEL:1", "FN;ENCODING=QUOTED-PRINTABLE:=D0=98="], { name: "И", phone: "1" }],
  ["a name in parts alone", ["N:Ковалёва;Марина;Олеговна;;"], { name: "Марина Олеговна Ковалёва" }],
  ["an equals sign in plain text", ["NOTE:2+2=4="], { comment: "2+2=4=" }],
])("a card with %s", (_, lines, found) => {
  expect(parseContactVcards(card(...lines))).toEqual([{ ...empty, ...found }]);
});

/** Russian letters and ASCII as Windows has written them before Unicode. */
const inWindows1251 = (text: string) =>
  Uint8Array.from(text, (sign) => (sign > "\x7f" ? sign.charCodeAt(0) - 0x350 : sign.charCodeAt(0)));

// `inWindows1251` turns И (0x418) into the byte 0xC8. Such bytes aren't valid UTF-8 here, which
// forces the reader into its second attempt. In the last case, slicing one byte off halves the
// two-byte "н"; reading as a stream holds that byte back instead of failing, so "Ива" remains.
test.each([
  ["a charset that it names", inWindows1251(card("FN;CHARSET=windows-1251:Иван")), "Иван"],
  ["a charset that it doesn't name", inWindows1251(card("FN:Иван")), "Иван"],
  ["the usual charset", new TextEncoder().encode(card("FN:Иван")), "Иван"],
  ["half a letter at its end", new TextEncoder().encode("BEGIN:VCARD\r\nFN:Иван").slice(0, -1), "Ива"],
])("a file with %s is read", (_, bytes, name) => {
  expect(parseContactVcards(readVcardText(bytes)).map((row) => row.name)).toEqual([name]);
});

test("a file has a row for each card, and none without cards", () => {
  // This card has no END:VCARD. The next BEGIN:VCARD ends it, and the text before the first one is
  // dropped.
  const broken = "BEGIN:VCARD\nFN:Антон\n";
  const names = parseContactVcards(`мусор\n${broken}${card("FN:Марина")}`).map(({ name }) => name);
  expect(names).toEqual(["Антон", "Марина"]);
  for (const none of ["FN:Антон", null, undefined, 7]) expect(parseContactVcards(none)).toEqual([]);
});

// Only an http address comes back as `info`. Other text there is written into the note below the
// comment, so "Сосед" and "Подъезд 2" return as one two-line comment with `info` empty.
test.each([
  ["https://kolos.example", "Хлеб; соль, \\мёд\nи чай", "Хлеб; соль, \\мёд\nи чай"],
  ["Подъезд 2", "Сосед", "Сосед\nПодъезд 2"],
])("an entry with %s comes back from its card", (info, comment, note) => {
  const entry = { name: "Громов, Илья", phone: "+79161234567", email: "g@mail.example", comment, info };
  const isAddress = info.startsWith("http");
  expect(parseContactVcards(contactVcard(entry))).toEqual([{ ...entry, comment: note, info: isAddress ? info : "" }]);
});
