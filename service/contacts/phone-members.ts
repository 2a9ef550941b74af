import type { Hono } from "hono";
import { parsePhoneNumberFromString } from "libphonenumber-js";
import { tidyPhone } from "../../src/kit/phone-number";
import { isRecord } from "../../src/kit/records";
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

export function routes(app: Hono<Env>, service: Service): void {
  const { one, now } = service;
  /**
   * The numbers that each account has asked for today. They stay in memory, so that nobody's address book is stored
   * here.
   */
  const asked = new Map<string, { since: number; numbers: Set<string> }>();

  function count(account: string, numbers: readonly string[]): void {
    for (const [other, { since }] of asked) if (now() - since >= dayMs) asked.delete(other);
    const today = asked.get(account) ?? { since: now(), numbers: new Set() };
    const fresh = new Set(numbers.filter((number) => !today.numbers.has(number)));
    if (today.numbers.size + fresh.size > numbersADay)
      throw new Refusal(429, "Сегодня проверено слишком много номеров. Повторите завтра.", {
        retryAfterMs: today.since + dayMs - now(),
      });
    for (const number of fresh) today.numbers.add(number);
    asked.set(account, today);
  }

  app.post("/api/address-book/phone-members", async (context) => {
    const { account } = context.var;
    const code = callingCodeOf(service, account);
    const contacts = listOf((await readBody(context)).contacts, 500, (value) => {
      if (!isRecord(value)) throw new Refusal(400, "Неверный запрос.");
      const phones = listOf(value.phones, 50, (phone) => numberIn(textOf(phone, 100), code)).filter(Boolean);
      return { key: textOf(value.key, 80), phones };
    });
    count(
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
