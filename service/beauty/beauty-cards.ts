/*
 * Stores one card per account, with a photo and contact details for the catalogue, and lets the
 * account read and replace it. Saving checks the contacts first and then swaps the photo and the
 * row in one atomic step.
 */
import type { Hono } from "hono";
import { readBody, textOf } from "../body";
import { callingCodeOf, numberIn } from "../contacts/phone-members";
import { keepPhoto, letPhotoGo } from "../media/photo-in-form";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";

/** The cards of masters in the catalogue. They contain nothing from the account's own profile. */
export const tables = `
  create table if not exists beauty_cards (
    account text primary key references accounts (id) on delete cascade,
    photo text references files (id),
    address text not null default '',
    phone text not null default '',
    email text not null default ''
  ) without rowid;
  create index if not exists beauty_cards_photo on beauty_cards (photo) where photo is not null;`;

interface Card {
  photo: string | null;
  address: string;
  phone: string;
  email: string;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic } = service;

  // An account without a row gets an empty card, so callers need no separate case for it.
  const cardOf = (account: string): Card =>
    one<Card>("select photo, address, phone, email from beauty_cards where account = ?", account) ?? {
      photo: null,
      address: "",
      phone: "",
      email: "",
    };
  // The table holds the photo's file id, while clients get an address, or an empty string for
  // none.
  const shown = ({ photo, ...card }: Card) => ({ ...card, photo: photo ? `/api/files/${photo}` : "" });

  app.get("/api/beauty/card", (context) => context.json(shown(cardOf(context.var.account))));

  app.post("/api/beauty/card", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const address = textOf(form.address, 500).trim();
    const written = textOf(form.phone, 40).trim();
    const phone = numberIn(written, callingCodeOf(service, account));
    // The phone is optional: only text that was written but can't be read as a number is refused.
    if (written && !phone) throw new Refusal(422, "Проверьте номер телефона.");
    const email = textOf(form.email, 200).trim();
    // A rough check: one @ with something on both sides and no spaces or angle brackets. "a@b"
    // passes.
    if (email && !/^[^\s@<>]+@[^\s@<>]+$/.test(email)) throw new Refusal(422, "Проверьте адрес почты.");
    const card = atomic(() => {
      const { photo: known } = cardOf(account);
      // The known photo is passed along so that a form can send its address back and keep it.
      const photo = keepPhoto(service, { account, value: form.photo, known, name: "Фото специалиста.jpg" });
      run("delete from beauty_cards where account = ?", account);
      insertRow(service, "beauty_cards", { account, photo, address, phone, email });
      // The old photo is let go only after the row that referred to it has been replaced, because
      // `photo` references `files`.
      letPhotoGo(service, known, photo);
      return { photo, address, phone, email };
    });
    return context.json(shown(card));
  });
}
