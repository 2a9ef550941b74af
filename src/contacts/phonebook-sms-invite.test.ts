/*
 * Opens the real invitation dialog for a list of phones and checks the text, address and decoded
 * message of each link.
 */
import { expect, test } from "vitest";
import { openPhonebookSmsInvite } from "./phonebook-sms-invite";

// Two spellings of one mobile number give a single link, to +79050007716. In the second row no
// phone can be dialled, so the dialog shows its notice instead of links.
test.each([
  [
    ["+7 905 000-77-16", "+79050007716", "8 (843) 200-03-11"],
    ["+79050007716", "88432000311"],
  ],
  [["доб. 5", "112", "1234567890123456"], []],
])("%j can be invited at %j", (phones, numbers) => {
  const dialog = openPhonebookSmsInvite({ phones });
  const links = [...(dialog?.querySelectorAll("a") ?? [])];
  expect(links.map(({ textContent }) => textContent)).toEqual(numbers.map((number) => `SMS на ${number}`));
  for (const [place, { href }] of links.entries()) {
    const [address, body] = href.split("?body=");
    expect(address).toBe(`sms:${numbers[place]}`);
    expect(decodeURIComponent(body ?? "")).toMatch(/^Присоединяйтесь к QUILBA! .+ https?:\S+\/download\.html$/);
  }
  expect(dialog?.textContent?.includes("У этого контакта нет подходящего номера телефона.")).toBe(numbers.length === 0);
  dialog?.close();
});
