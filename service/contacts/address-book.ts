/*
 * Lets people keep contacts of their own, learn which of them are members, and send one into a
 * chat. A form is checked and brought to one spelling before it is stored, because the search for
 * members compares the stored phone and email directly with the contacts of logins. An entry can
 * be changed, deleted or shared only by its owner. Repeating a new entry or a share adds nothing:
 * the first is recognized by its content, the second by the id of its message.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { mostCharacters } from "../../src/model/address-book-limits";
import { idOf, neededText, readBody, textOf } from "../body";
import { addMessage, openChat } from "../chats/chats";
import { once } from "../once";
import { acceptedFrom, isBlocked } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { callingCodeOf, countAsked, numberIn } from "./phone-members";

/** The entries of people's own address books. Members are found by a confirmed number or e-mail address. */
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

interface Contact {
  id: string;
  name: string;
  phone: string;
  email: string;
  comment: string;
  info: string;
}

/**
 * Leaves out the owner, so answers built from these columns don't carry it.
 */
const columns = "id, name, phone, email, comment, info";

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run } = service;

  // Throws at the first field that can't be used. Phone and email may each be empty, but not both,
  // because then there is nothing to find a member by.
  function readContact(form: Record<string, unknown>, owner: string): Omit<Contact, "id"> {
    const name = neededText(form.name, mostCharacters.name, "Имя");
    const written = textOf(form.phone, mostCharacters.phone).trim();
    // A number without its country gets the code of the owner's: with +375, 8 (029) 123-45-67
    // becomes +375291234567.
    const phone = numberIn(written, callingCodeOf(service, owner));
    const email = textOf(form.email, mostCharacters.email).trim().toLowerCase();
    // The result is empty for a blank field and for text that is no number. What was written tells
    // them apart: blank is allowed, "12" is refused.
    if (written && !phone) throw new Refusal(400, "Проверьте номер телефона.");
    if (email && !/^[^\s@<>]+@[^\s@<>]+$/.test(email)) throw new Refusal(400, "Проверьте адрес почты.");
    if (!phone && !email) throw new Refusal(400, "Укажите телефон или почту.");
    const [comment, info] = [textOf(form.comment, mostCharacters.comment), textOf(form.info, mostCharacters.info)];
    return { name, phone, email, comment, info };
  }

  /** Returns an existing entry with the same content, because a save is repeated when its answer was lost. */
  const add = (fields: Omit<Contact, "id"> & { owner: string }): Contact =>
    service.atomic(() => {
      // All six values have to be equal, so a save that differs just in its comment makes a new
      // entry.
      const equal = `select ${columns} from address_book where owner = @owner and name = @name and phone = @phone
        and email = @email and comment = @comment and info = @info`;
      const old = one<Contact>(equal, fields);
      if (old) return old;
      run(
        `insert into address_book (id, owner, name, phone, email, comment, info)
         values (@id, @owner, @name, @phone, @email, @comment, @info)`,
        { id: randomUUID(), ...fields },
      );
      // The same query finds the new row, since nothing matched it before the insert.
      return one<Contact>(equal, fields) as Contact;
    });

  app.get("/api/address-book", (context) =>
    context.json(all(`select ${columns} from address_book where owner = ? order by rowid`, context.var.account)),
  );

  app.post("/api/address-book", async (context) => {
    const form = await readBody(context);
    const owner = context.var.account;
    if (form.action === "delete") {
      // The condition on the owner protects other people's entries. For those, and for an id that
      // is already gone, the answer is ok all the same.
      run("delete from address_book where id = ? and owner = ?", idOf(form.id), owner);
      return context.json({ ok: true });
    }
    if (form.action !== "save") throw new Refusal(400, "Неверный запрос.");
    // A form that can't be used throws here, before anything is counted or written.
    const fields = { owner, ...readContact(form, owner) };
    // the address book tells which of its entries are members
    countAsked(service, owner, [fields.phone, fields.email]);
    if (!form.id) return context.json(add(fields));
    const id = textOf(form.id, 100);
    // The id of somebody else's entry matches no row, so it gets the same answer as an unknown
    // one.
    const isKnown = run(
      `update address_book set name = @name, phone = @phone, email = @email, comment = @comment, info = @info
       where id = @id and owner = @owner`,
      { id, ...fields },
    );
    if (!isKnown) throw new Refusal(404, "Контакт не найден.");
    return context.json(one<Contact>(`select ${columns} from address_book where id = ?`, id));
  });

  app.get("/api/address-book/members", (context) => {
    const { account } = context.var;
    // An entry can match one login by phone and another by email, and then gives more than one
    // row, the match by phone first. The owner's own logins are left out. A profile without the
    // two settings counts as allowing both.
    const rows = all<{ contact: string; member: string; allow_calls: number; allow_messages: number }>(
      `select address_book.id as contact, accounts.id as member,
         coalesce(json_extract(profile, '$.allow_calls'), 1) as allow_calls,
         coalesce(json_extract(profile, '$.allow_messages'), 1) as allow_messages
       from address_book join logins on logins.contact in (phone, email) join accounts on accounts.id = logins.account
       where owner = @account and accounts.id <> @account order by address_book.rowid, logins.contact = phone desc`,
      { account },
    );
    const visible = rows.filter((row) => !isBlocked(service, account, row.member));
    // The order of the two people matters: it is the member who accepts calls from the asking
    // account, not the other way round.
    return context.json(visible.map((row) => ({ ...row, canCall: acceptedFrom(service, row.member, account).calls })));
  });

  app.post("/api/address-book/share", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const id = idOf(form.message_id);
    // The device chooses the id of the message, which is also the key here. A repeated request
    // therefore gets the first reply again and adds no second message.
    const reply = once(service, { account, call: "share-contact", key: id, body: form }, () => {
      const contact = one<Contact>(
        "select * from address_book where id = ? and owner = ?",
        idOf(form.contact),
        account,
      );
      if (!contact) throw new Refusal(404, "Контакт не найден.");
      // An empty phone or email leaves no blank line: a name with just a phone gives two lines.
      // Comment and info aren't sent.
      const body = [contact.name, contact.phone, contact.email].filter(Boolean).join("\n");
      addMessage(service, account, openChat(service, account, form.scope, form.target), { id, body });
      return { ok: true };
    });
    return context.json(reply);
  });
}
