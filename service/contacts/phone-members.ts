import type { Hono } from "hono";
import { parsePhoneNumberFromString } from "libphonenumber-js";
import { tidyPhone } from "../../src/kit/phone-number";
import { isRecord } from "../../src/kit/records";
import { lookupLimits } from "../../src/model/address-book-limits";
import { listOf, readBody, textOf } from "../body";
import { isBlocked } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/**
 * Finds members by their numbers, even those who don't publish them. An address book has a limited size, so somebody
 * who asks for more numbers than this in a day is probably collecting members.
 */
const numbersADay = 20_000;
const dayMs = 86_400_000;

/** The country code of the account's own number, for numbers that were written without one. */
export function callingCodeOf({ one }: Service, account: string): string {
  const own = one<{ contact: string }>(
    "select contact from logins where account = ? and contact like '+%' order by rowid",
    account,
  );
  return (own && parsePhoneNumberFromString(own.contact)?.countryCallingCode) ?? "7";
}

/** Normalises a number: for a Russian, "8 916 …" and "+7 (916) …" are the same. "" when the text isn't a number. */
export function numberIn(text: string, defaultCallingCode: string): string {
  const tidy = tidyPhone(text, { isRussian: defaultCallingCode === "7" });
  const phone = parsePhoneNumberFromString(tidy, { defaultCallingCode });
  return phone?.isPossible() ? phone.number : "";
}

/**
 * The numbers and addresses that each account has asked for today. They stay in memory, so that nobody's address book
 * is stored here.
 */
const askedOf = new WeakMap<Service, Map<string, { since: number; contacts: Set<string> }>>();

/** Counts what an account asks for, also by saving it in its address book. Fails when that is too much for a day. */
export function countAsked(service: Service, account: string, contacts: readonly string[]): void {
  const { now } = service;
  const asked = askedOf.get(service) ?? new Map();
  askedOf.set(service, asked);
  for (const [other, { since }] of asked) if (now() - since >= dayMs) asked.delete(other);
  const today = asked.get(account) ?? { since: now(), contacts: new Set() };
  const fresh = new Set(contacts.filter((contact) => contact && !today.contacts.has(contact)));
  if (today.contacts.size + fresh.size > numbersADay)
    throw new Refusal(429, "Сегодня проверено слишком много номеров. Повторите завтра.", {
      retryAfterMs: today.since + dayMs - now(),
    });
  for (const contact of fresh) today.contacts.add(contact);
  asked.set(account, today);
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one } = service;

  app.post("/api/address-book/phone-members", async (context) => {
    const { account } = context.var;
    const code = callingCodeOf(service, account);
    const contacts = listOf((await readBody(context, lookupLimits.bytes)).contacts, lookupLimits.rows, (value) => {
      if (!isRecord(value)) throw new Refusal(400, "Неверный запрос.");
      const phones = listOf(value.phones, lookupLimits.phonesPerRow, (phone) =>
        numberIn(textOf(phone, lookupLimits.longestPhone), code),
      ).filter(Boolean);
      return { key: textOf(value.key, lookupLimits.longestKey), phones };
    });
    countAsked(
      service,
      account,
      contacts.flatMap(({ phones }) => phones),
    );
    const findAccount = (phone: string) =>
      one<{ id: string }>("select account as id from logins where contact = ?", phone);
    return context.json(
      contacts.map(({ key, phones }) => {
        const found = phones.map(findAccount).find((member) => member && !isBlocked(service, account, member.id));
        return [key, found ?? null];
      }),
    );
  });
}
