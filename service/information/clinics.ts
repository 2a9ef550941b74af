/*
 * Keeps at most one licence claim per account and lets the account read, replace or withdraw it.
 * The GET answers with the stored row or null; the POST either deletes the row or checks the form
 * and overwrites the row whole, so a client sends all the fields each time. Both take the account
 * from `context.var`, not from the request.
 */
import type { Hono } from "hono";
import { neededText, readBody } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

export const tables = `
  -- the medical licence that an account claims to have; nobody has checked it
  create table if not exists clinic_applications (
    account text primary key references accounts (id) on delete cascade,
    legal_name text not null,
    inn text not null,
    license text not null,
    address text not null,
    services text not null
  );`;

export function routes(app: Hono<Env>, { one, run }: Service): void {
  app.get("/api/clinic-application", (context) =>
    context.json(
      one(
        "select legal_name, inn, license, address, services from clinic_applications where account = ?",
        context.var.account,
      ) ?? null,
    ),
  );

  app.post("/api/clinic-application", async (context) => {
    const body = await readBody(context);
    const { account } = context.var;
    // Anything but a literal true withdraws the claim: a missing field or the string "true"
    // deletes the row as well.
    if (body.has_license !== true) {
      run("delete from clinic_applications where account = ?", account);
      return context.json({ ok: true });
    }
    const inn = neededText(body.inn, 12, "ИНН");
    // The length limit alone would let 11 digits through; the pattern takes 10 or 12 and nothing
    // between.
    if (!/^(\d{10}|\d{12})$/.test(inn)) throw new Refusal(400, "ИНН: 10 или 12 цифр.");
    // The values name no columns, so their order must follow the table definition. They are
    // evaluated before `run` is called: if one of them throws, the earlier row stays.
    run(
      "insert or replace into clinic_applications values (?, ?, ?, ?, ?, ?)",
      account,
      neededText(body.legal_name, 200, "Юридическое название"),
      inn,
      neededText(body.license, 100, "Номер лицензии"),
      neededText(body.address, 500, "Адрес места медицинской деятельности"),
      neededText(body.services, 2000, "Работы и услуги по лицензии"),
    );
    return context.json({ ok: true });
  });
}
