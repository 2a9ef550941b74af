/*
 * Keeps an address book for each account, finds the members among its entries, and sends an entry
 * into a chat as a message. Phone numbers are brought into one form before they are stored, so
 * that the search for members can compare them with logins in SQL. Statements that look up an
 * entry by its id also ask for the owner, so the id of somebody else's entry finds nothing.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { parsePhoneNumberFromString } from "libphonenumber-js";
import { idOf, neededText, readBody, textOf } from "./body";
import { addMessage, openChat } from "./chats";
import { once } from "./once";
import { acceptedFrom, isBlocked } from "./privacy";
import { Refusal } from "./refusal";
import type { Service } from "./service";
import type { Env } from "./session";

/** Entries as people write them down for themselves. Members are found by a confirmed number or e-mail. */
export const tables = `
  create table if not exists address_book (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    name text not null,
    phone text not null,
    email text not null,
    comment text not null,
    info text not null
  );
  create index if not exists address_book_owner on address_book (owner);`;

/**
 * Phone or email can be empty, but readContact makes sure that at least one of them is there.
 */
interface Contact {
  id: string;
  name: string;
  phone: string;
  email: string;
  comment: string;
  info: string;
}

/** "8 916 …" and "+7 (916) …" are one number; "" when the text is none. */
function numberOf(text: string): string {
  // "RU" applies to numbers without a country code: "8 900 123-45-67" becomes "+79001234567".
  // isPossible looks at the length, not at whether such a number has been given out.
  const phone = parsePhoneNumberFromString(text, "RU");
  return phone?.isPossible() ? phone.number : "";
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run } = service;

  function readContact(form: Record<string, unknown>): Omit<Contact, "id"> {
    const name = neededText(form.name, 100, "Имя");
    // The written text is kept beside the parsed number, because an unreadable number must be
    // refused while an empty field is fine.
    const written = textOf(form.phone, 40).trim();
    const phone = numberOf(written);
    // Small letters make the address comparable with a login, as the search for members uses plain
    // equality.
    const email = textOf(form.email, 254).trim().toLowerCase();
    if (written && !phone) throw new Refusal(400, "Проверьте номер телефона.");
    if (email && !/^[^\s@<>]+@[^\s@<>]+$/.test(email)) throw new Refusal(400, "Проверьте адрес почты.");
    if (!phone && !email) throw new Refusal(400, "Укажите телефон или почту.");
    return { name, phone, email, comment: textOf(form.comment, 500), info: textOf(form.info, 500) };
  }

  app.get("/api/address-book", (context) =>
    context.json(
      all(
        "select id, name, phone, email, comment, info from address_book where owner = ? order by rowid",
        context.var.account,
      ),
    ),
  );

  app.post("/api/address-book", async (context) => {
    const form = await readBody(context);
    const owner = context.var.account;
    if (form.action === "delete") {
      // Deleting an entry that is already gone changes nothing and still succeeds, so the request
      // can be repeated.
      run("delete from address_book where id = ? and owner = ?", idOf(form.id), owner);
      return context.json({ ok: true });
    }
    if (form.action !== "save") throw new Refusal(400, "Неверный запрос.");
    const id = textOf(form.id, 100) || randomUUID();
    const contact: Contact = { id, ...readContact(form) };
    // Without an id this is a new entry under the id made above. With one it is a change, which
    // must hit a row of this owner; otherwise the answer is 404 and nothing is created.
    if (!form.id) {
      run(
        `insert into address_book (id, owner, name, phone, email, comment, info)
         values (@id, @owner, @name, @phone, @email, @comment, @info)`,
        { owner, ...contact },
      );
    } else if (
      !run(
        `update address_book set name = @name, phone = @phone, email = @email, comment = @comment, info = @info
         where id = @id and owner = @owner`,
        { owner, ...contact },
      )
    ) {
      throw new Refusal(404, "Контакт не найден.");
    }
    // Returns the entry as stored, so the caller gets the number and address in their final form,
    // and the id of a new entry.
    return context.json(contact);
  });

  app.get("/api/address-book/members", (context) => {
    const { account } = context.var;
    // An entry can give two rows, for instance when its phone and its email belong to different
    // accounts. The comparison in the order is 1 for the phone, so that row comes first. The
    // owner's own account is left out, and a member without a profile counts as allowing calls and
    // messages.
    const rows = all<{ contact: string; member: string; allow_calls: number; allow_messages: number }>(
      `select address_book.id as contact, accounts.id as member,
         coalesce(json_extract(profile, '$.allow_calls'), 1) as allow_calls,
         coalesce(json_extract(profile, '$.allow_messages'), 1) as allow_messages
       from address_book join logins on logins.contact in (phone, email) join accounts on accounts.id = logins.account
       where owner = @account and accounts.id <> @account order by address_book.rowid, logins.contact = phone desc`,
      { account },
    );
    const visible = rows.filter((row) => !isBlocked(service, account, row.member));
    // allow_calls is the member's general setting, while canCall is worked out for the account
    // that asks.
    return context.json(visible.map((row) => ({ ...row, canCall: acceptedFrom(service, row.member, account).calls })));
  });

  app.post("/api/address-book/share", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const id = idOf(form.message_id);
    // The id from the form is both the key of this call and the id of the message, so a repeated
    // request names the same message again.
    const reply = once(service, { account, call: "share-contact", key: id, body: form }, () => {
      const contact = one<Contact>(
        "select * from address_book where id = ? and owner = ?",
        idOf(form.contact),
        account,
      );
      if (!contact) throw new Refusal(404, "Контакт не найден.");
      // The comment and the info stay with the owner and aren't sent. Empty fields are dropped, so
      // they leave no blank lines.
      const body = [contact.name, contact.phone, contact.email].filter(Boolean).join("\n");
      addMessage(service, account, openChat(service, account, form.scope, form.target), { id, body });
      return { ok: true };
    });
    return context.json(reply);
  });
}
