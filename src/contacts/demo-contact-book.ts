import type { AddressBookContact } from "./address-book";

const escaped = (text: string): string =>
  text.replace(/\\/g, "\\\\").replace(/\r/g, "").replace(/\n/g, "\\n").replace(/[;,]/g, "\\$&");

/** The entry as a vCard, which a phone takes into its own book. */
export function contactVcard({
  name = "",
  phone = "",
  email = "",
  comment = "",
  info = "",
}: Partial<Omit<AddressBookContact, "id">>): string {
  const isAddress = /^https?:\/\//i.test(info);
  const note = [comment, isAddress ? "" : info].filter(Boolean).join("\n");
  const lines = [
    "BEGIN:VCARD",
    "VERSION:3.0",
    `FN:${escaped(name)}`,
    `TEL:${escaped(phone)}`,
    `EMAIL:${escaped(email)}`,
    `NOTE:${escaped(note)}`,
    ...(isAddress ? [`URL:${escaped(info)}`] : []),
    "END:VCARD",
  ];
  return lines.map((line) => `${line}\r\n`).join("");
}
