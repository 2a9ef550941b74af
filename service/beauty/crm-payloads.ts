/*
 * Turns a submitted form into the content of one record in a salon's office, or refuses it.
 * `readPayload` defines small readers bound to the form, and its switch combines them for the kind
 * of record. References to clients, staff and price list entries are looked up in the database
 * within the same salon, while the other fields are checked by themselves. Nothing is written
 * here; the caller receives the payload.
 */
import { promotionStatuses, resourceKinds, visitStatuses } from "../../src/beauty/crm-choices";
import type { CrmPayload, RecordKind } from "../../src/beauty/crm-records";
import { choiceOf, dayOf, idsIn, lastTime, neededText, textOf, wholeOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import { worksIn } from "./beauty-business";

/** What each kind of record in a salon's office contains. Money is in kopecks, and times are in ms. */

export const mostKopecks = 100_000_000_000;

/** The texts for a missing choice, and for one that was archived meanwhile. */
const refusals = {
  client: ["Выберите клиента из списка.", "Этого клиента больше нет в списке. Выберите другого."],
  service: ["Выберите услугу из прайса.", "Этой услуги больше нет в прайсе. Выберите другую."],
  item: ["Выберите услугу или товар из прайса.", "Этой позиции больше нет в прайсе. Выберите другую."],
  staff: ["Выберите сотрудника.", "Этот сотрудник больше не работает в организации. Выберите другого."],
} as const;

/**
 * An empty id means that nothing was chosen and takes the first text; any other id takes the
 * second.
 */
const missing = (name: keyof typeof refusals, id: string) => new Refusal(422, refusals[name][id ? 1 : 0]);

const dayMs = 86_400_000;

/**
 * Checks a record. `old` is the stored version: a person or service that it already names may stay, even if they
 * have left.
 */
export function readPayload(
  { one }: Service,
  org: string,
  kind: RecordKind,
  form: Record<string, unknown>,
  old: CrmPayload = {},
): CrmPayload {
  const text = (name: string, most: number, title: string) =>
    textOf(form[name], most, () => new Refusal(400, `${title}: не больше ${most} знаков.`));
  const needed = (name: string, most: number, title: string) => {
    neededText(form[name], most, title);
    return form[name];
  };
  // The limits are in kopecks and the message in roubles, so a least value of 1 is shown as 0.01.
  const kopecks = (name: string, least = 0) =>
    wholeOf(form[name], least, mostKopecks, `Укажите сумму: от ${least / 100} до 1 000 000 000 ₽.`);
  const mention = (name: keyof typeof refusals, isThere: string) => {
    const id = textOf(form[name], 100);
    const isKept = id !== "" && id === old[name];
    if (!isKept && !one(`select 1 where ${isThere}`, { id, org })) throw missing(name, id);
    return id;
  };
  const record = (condition: string) =>
    `exists (select 1 from crm_records where id = @id and org = @org and not archived and ${condition})`;
  const staff = () => mention("staff", worksIn("@org", "@id"));
  const times = () => {
    const [start, end] = ["start", "end"].map((name) =>
      wholeOf(form[name], 0, lastTime, "Укажите начало и окончание."),
    );
    // Equal times are refused too, so a period has some length.
    if (Number(end) <= Number(start)) throw new Refusal(400, "Окончание должно быть позже начала.");
    return { start, end };
  };

  /** a mistyped year would block the master until then, in all salons */
  const visitTimes = () => {
    // A visit of exactly 24 hours still passes.
    const { start, end } = times();
    if (Number(end) - Number(start) > dayMs)
      throw new Refusal(400, "Визит не может длиться дольше суток. Проверьте окончание.");
    return { start, end };
  };

  // Each case builds a new object, so fields that the form has beyond the named ones are dropped.
  switch (kind) {
    case "client":
      return {
        name: needed("name", 120, "Имя"),
        phone: text("phone", 40, "Телефон"),
        note: text("note", 1000, "Заметка"),
        marketingConsent: form.marketingConsent === true,
      };
    case "appointment":
      return {
        client: mention("client", record("kind = 'client'")),
        service: mention("service", record("kind = 'catalog' and payload ->> 'type' = 'service'")),
        staff: staff(),
        ...visitTimes(),
        price: kopecks("price"),
        status: choiceOf(form.status, idsIn(visitStatuses)),
      };
    case "schedule":
      // Uses `times` directly, so a schedule entry may be longer than a day, unlike a visit.
      return { staff: staff(), ...times() };
    case "resource":
      return { title: needed("title", 120, "Название"), type: choiceOf(form.type, idsIn(resourceKinds)) };
    case "catalog":
      return {
        title: needed("title", 120, "Название"),
        type: choiceOf(form.type, ["service", "product"]),
        price: kopecks("price"),
        duration: wholeOf(form.duration, 5, 480, "Укажите длительность: от 5 до 480 минут."),
        category: text("category", 120, "Категория"),
      };
    // The item may be a service or a product, whereas an appointment accepts services alone.
    case "override":
      return {
        item: mention("item", record("kind = 'catalog'")),
        price: kopecks("price"),
      };
    case "promotion":
      return {
        title: needed("title", 120, "Название"),
        body: needed("body", 2000, "Условия"),
        status: choiceOf(form.status, idsIn(promotionStatuses)),
      };
    // Both kinds have the same fields. The amount starts at 1 kopeck, while prices may be 0.
    case "income":
    case "expense":
      return {
        title: needed("title", 120, "Описание"),
        amount: kopecks("amount", 1),
        date: dayOf(form.date, "Укажите дату."),
        category: text("category", 120, "Статья"),
      };
    case "salary":
      return {
        staff: staff(),
        fixed: kopecks("fixed"),
        percent: wholeOf(form.percent, 0, 100, "Укажите процент: целое число от 0 до 100."),
      };
  }
}

/** Finds a client in the salon's current list. */
export function findClient({ one }: Service, org: string, value: unknown): { id: string; name: string; phone: string } {
  const id = textOf(value, 100);
  // An archived client isn't found. There is no stored version to compare with here, so the
  // exception of `readPayload` for names already kept doesn't apply.
  const client = one<{ id: string; name: string; phone: string }>(
    `select id, payload ->> 'name' as name, payload ->> 'phone' as phone from crm_records
     where id = ? and org = ? and kind = 'client' and not archived`,
    id,
    org,
  );
  if (!client) throw missing("client", id);
  return client;
}
