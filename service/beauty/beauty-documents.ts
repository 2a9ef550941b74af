/*
 * Stores numbered versions of a salon's document templates and fills them in for its clients. To
 * make a document, the code looks up the template, client, branch and service, in that order, puts
 * their values into the text with `fill`, and stores the finished text with the template's title.
 * A document therefore doesn't depend on its template afterwards. Both kinds of creation run
 * through `once` under the key sent by the form, with the role checked inside. A new document is a
 * draft, and the only change made to it here is to mark it as reviewed.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { kopecks } from "../../src/kit/money";
import { moscowDay } from "../../src/kit/moscow-day";
import { idOf, neededText, readBody, textOf, wholeOf } from "../body";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { office, requireRole } from "./beauty-business";
import { noteChange } from "./crm-changes";
import { findClient } from "./crm-payloads";

/** Documents that a salon prints for its clients, and the versions of their templates. */
export const tables = `
  create table if not exists crm_templates (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    title text not null,
    version integer not null,
    body text not null,
    created integer not null,
    unique (org, title, version)
  );
  create table if not exists crm_documents (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    -- empty when it belongs to no branch in particular
    branch text not null,
    title text not null,
    client text not null,
    status text not null default 'draft' check (status in ('draft', 'reviewed')),
    -- the text as it was filled in when the document was made
    body text not null,
    created integer not null
  );
  create index if not exists crm_documents_org on crm_documents (org);`;

interface Branch {
  id: string;
  title: string;
  address: string;
}

/** A line to be filled in by hand. */
const gap = "____________";

/** Replaces all placeholders in one pass, because a client's name could look like one. */
const fill = (text: string, values: Record<string, string | undefined>): string =>
  text.replace(/\{\{([а-я]+)\}\}/g, (field, name: string) => (name in values ? values[name] || gap : field));

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, atomic, now } = service;

  /** If there is only one branch, it needn't be chosen. */
  function findBranch(org: string, id: string): Branch | undefined {
    // Loads all branches rather than the one asked for, because their count matters below.
    const branches = all<Branch>("select id, title, address from beauty_branches where org = ?", org);
    const branch = branches.find((one) => one.id === id);
    // A wrong id is refused even when there is only one branch to choose.
    if (id && !branch) throw new Refusal(422, "Объект не найден. Обновите страницу.");
    // With several branches and an empty id this gives undefined, and the document then belongs to
    // no branch.
    return branches.length === 1 ? branches[0] : branch;
  }

  /** Finds the price of a service: the newest one in the branch, or else the one in the common list. */
  function findService(org: string, id: string, branch = ""): { title: string; price: number } | undefined {
    // A document may be made without a service, and its title and price then become gaps.
    if (!id) return undefined;
    // If the list says 2000 and the branch has overrides of 1800 and then 1500, the price is 1500.
    // The newest is the one inserted last: editing an older override keeps its rowid and doesn't
    // move it ahead. With an empty branch the list price applies, since `add` in the records code
    // refuses an override without a branch.
    const found = one<{ title: string; price: number }>(
      `select payload ->> 'title' as title, coalesce(
         (select payload ->> 'price' from crm_records where org = @org and kind = 'override' and not archived
            and branch = @branch and payload ->> 'item' = @id order by rowid desc limit 1),
         payload ->> 'price') as price
       from crm_records where id = @id and org = @org and kind = 'catalog' and payload ->> 'type' = 'service' and not archived`,
      { org, id, branch },
    );
    // Archived items and those that aren't services end up here too.
    if (!found) throw new Refusal(422, "Выберите услугу из прайса.");
    return found;
  }

  app.get("/api/beauty-crm/documents", (context) => {
    const { business: org = "", branch = "" } = context.req.query();
    requireRole(service, org, context.var.account, office);
    // A chosen branch also shows the documents that belong to no branch, and an empty one shows
    // them all. Only the newest 200 documents are sent, but all templates.
    return context.json({
      templates: all("select id, title, version, created from crm_templates where org = ? order by rowid desc", org),
      documents: all(
        `select id, title, client, status, body, created from crm_documents
         where org = @org and (@branch = '' or branch in ('', @branch)) order by rowid desc limit 200`,
        { org, branch },
      ),
    });
  });

  app.post("/api/beauty-crm/template-create", async (context) => {
    const { id: key, ...form } = await readBody(context);
    const { account } = context.var;
    const org = idOf(form.business);
    // Called only for its check; the text that is stored is read by `textOf` below.
    neededText(form.body, 10_000, "Текст шаблона");
    // These names must match the columns of `crm_templates`, because the whole object is spread
    // into the new row.
    const body = {
      org,
      title: neededText(form.title, 120, "Название шаблона"),
      body: textOf(form.body, 10_000),
      version: wholeOf(form.version, 1, 100_000, "Укажите номер версии: от 1 до 100 000."),
    };
    once(service, { account, call: "crm-template", key: idOf(key), body }, () => {
      const { title, version } = body;
      // Templates are for the owner alone, while the rest of the office may make documents from
      // them.
      requireRole(service, org, account, ["owner"]);
      // The table's unique constraint forbids this as well, but the check gives a message that the
      // user can act on. The number is chosen by the user, so versions may have gaps or be added
      // out of order.
      if (one("select 1 from crm_templates where org = ? and title = ? and version = ?", org, title, version))
        throw new Refusal(422, `Версия ${version} шаблона «${title}» уже есть. Укажите другой номер.`);
      // The row gets an id of its own; the id from the form serves only as the key for `once`.
      insertRow(service, "crm_templates", { id: randomUUID(), ...body, created: now() });
      noteChange(service, org, account, `Добавлено: шаблон «${title}», версия ${version}`);
      return { ok: true };
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-crm/document-create", async (context) => {
    const { id: key, ...form } = await readBody(context);
    const { account } = context.var;
    // The branch and the service may be empty, so they are read as plain text and looked up later.
    const body = {
      org: idOf(form.business),
      branch: textOf(form.branch, 100),
      template: textOf(form.template, 100),
      client: textOf(form.client, 100),
      service: textOf(form.service, 100),
    };
    once(service, { account, call: "crm-document", key: idOf(key), body }, () => {
      const { org } = body;
      requireRole(service, org, account, office);
      const template = one<{ title: string; body: string }>(
        "select title, body from crm_templates where id = ? and org = ?",
        body.template,
        org,
      );
      if (!template) throw new Refusal(422, "Выберите шаблон организации.");
      const client = findClient(service, org, body.client);
      const branch = findBranch(org, body.branch);
      // Needs the branch found above, not the one in the form: a salon's only branch is used even
      // if none was chosen, and its overrides then set the price.
      const procedure = findService(org, body.service, branch?.id);
      // Each known name must be listed even when its value is undefined: it then prints as a gap,
      // whereas a name that isn't listed stays in the text with its braces. So without a service
      // {{цена}} becomes a line to fill in, but {{скидка}} is left as it is. The date is turned
      // around, from 2030-03-09 to 09.03.2030.
      const text = fill(template.body, {
        организация: one<{ title: string }>("select title from beauty_orgs where id = ?", org)?.title,
        объект: branch?.title,
        адрес: branch?.address,
        клиент: client.name,
        телефон: client.phone,
        дата: moscowDay(now()).split("-").reverse().join("."),
        услуга: procedure?.title,
        цена: procedure && kopecks(procedure.price),
      });
      // The status is left to the table's default, which is a draft.
      insertRow(service, "crm_documents", {
        id: randomUUID(),
        org,
        branch: branch?.id ?? "",
        title: template.title,
        client: client.id,
        body: text,
        created: now(),
      });
      noteChange(service, org, account, `Добавлено: документ «${template.title}», ${client.name}`);
      return { ok: true };
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty-crm/document-review", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const [org, id] = [idOf(form.business), idOf(form.id)];
    atomic(() => {
      requireRole(service, org, account, office);
      // Tells a missing document from one already reviewed, which the update alone couldn't do.
      const found = one<{ title: string }>("select title from crm_documents where id = ? and org = ?", id, org);
      if (!found) throw new Refusal(404, "Документ не найден. Обновите страницу.");
      // Only a draft is updated, so a second review changes no rows and adds nothing to the log.
      if (run("update crm_documents set status = 'reviewed' where id = ? and status = 'draft'", id) > 0)
        noteChange(service, org, account, `Проверено: документ «${found.title}»`);
    });
    return context.json({ ok: true });
  });
}
