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
 * Whoever knows a number learns who is behind it, also when the member shows it to nobody. A person has a phone book;
 * whoever asks for more numbers than that in a day wants a list of everybody.
 */
const numbersADay = 20_000;
const dayMs = 86_400_000;

/** The calling code of the account's own number: its owner writes the numbers around him without one. */
export function callingCodeOf({ one }: Service, account: string): string {
  const own = one<{ contact: string }>(
    "select contact from logins where account = ? and contact like '+%' order by rowid",
    account,
  );
  return (own && parsePhoneNumberFromString(own.contact)?.countryCallingCode) ?? "7";
}

/** "8 916 …" and "+7 (916) …" are one number for a Russian; "" when the text is none. */
export function numberIn(text: string, defaultCallingCode: string): string {
  const tidy = tidyPhone(text, { isRussian: defaultCallingCode === "7" });
  const phone = parsePhoneNumberFromString(tidy, { defaultCallingCode });
  return phone?.isPossible() ? phone.number : "";
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, now } = service;
  /** What each account has asked for today. It stays in memory: nobody's phone book is written down here. */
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
    const find = (phone: string) => one<{ id: string }>("select account as id from logins where contact = ?", phone);
    return context.json(
      contacts.map(({ key, phones }) => {
        const found = phones.map(find).find((member) => member && !isBlocked(service, account, member.id));
        return [key, found ?? null];
      }),
    );
  });
}
