/*
 * Reads, checks and stores what people say about themselves. The profile is kept as one JSON text
 * in the accounts table, while nickname, phone visibility, caption, account type and date of birth
 * have columns of their own. The saving routes read the form before they write, so a refusal
 * leaves the row as it was. Reading and saving the details share readDetails, and ageOf serves the
 * details, the check of a new date and readAge.
 */
import type { Hono } from "hono";
import { moscowDay } from "../../src/kit/moscow-day";
import { isRecord } from "../../src/kit/records";
import {
  accountTypes,
  allRoles,
  courierWays,
  invitePolicies,
  longestInformation,
  mostRawLength,
  phoneVisibilities,
} from "../../src/model/profile-fields";
import { choiceOf, listOf, neededText, numberOf, pointOf, readBody, textOf } from "../body";
import { phoneOf } from "../privacy";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { readNickname } from "../sign-in/auth";

/**
 * Reads one entry of the list of territories. Districts that are blank after trimming are dropped.
 * A territory counts as active only if the form says so with true; a lacking value means inactive.
 */
function readTerritory(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) throw new Refusal(400, "Неверный запрос.");
  return {
    country: textOf(value.country, 100).trim(),
    city: textOf(value.city, 100).trim(),
    districts: listOf(value.districts, 30, (district) => textOf(district, 100).trim()).filter(Boolean),
    ...pointOf(value),
    radius: numberOf(value.radius, 1, 40_000),
    active: value.active === true,
  };
}

/** Reads the profile from a form and returns it as its owner gets it back, with lists as JSON text. */
function readProfile(body: Record<string, unknown>): Record<string, unknown> {
  // The form's own role field isn't read. The first chosen role becomes the main one: ["Мастер",
  // "Клиент"] gives "Мастер". Duplicates are removed when the list is stored, and the order stays.
  const chosen = listOf(body.roles, allRoles.length, (role) => choiceOf(role, allRoles));
  if (!chosen[0]) throw new Refusal(400, "Выберите хотя бы одну роль.");
  return {
    name: neededText(body.name, 100, "Имя"),
    bio: textOf(body.bio, 1000, () => new Refusal(400, "О себе: не больше 1000 знаков.")),
    role: chosen[0],
    roles: JSON.stringify([...new Set(chosen)]),
    courier: choiceOf(body.courier ?? "", ["", ...courierWays]),
    invite_policy: choiceOf(body.invite_policy, invitePolicies),
    invite_allow: JSON.stringify(listOf(body.invite_allow ?? [], 5000, (id) => textOf(id, 100))),
    territories: JSON.stringify(listOf(body.territories ?? [], 20, readTerritory)),
    country: textOf(body.country, 100),
    city: textOf(body.city, 100),
    district: textOf(body.district, 100),
    ...pointOf(body),
    radius: numberOf(body.radius ?? 5, 1, 40_000),
    allow_messages: body.allow_messages !== false,
    allow_calls: body.allow_calls !== false,
  };
}

/**
 * Expects a date as YYYY-MM-DD, or nothing, which gives null. The rest after the year is compared
 * as text: for 2001-02-28 on 2025-02-27 the years differ by 24, but "02-27" comes before "02-28",
 * so the age is 23.
 */
function ageOf(birth: string, now: number): number | null {
  if (!birth) return null;
  const today = moscowDay(now);
  const years = Number(today.slice(0, 4)) - Number(birth.slice(0, 4));
  return today.slice(5) < birth.slice(5) ? years - 1 : years;
}

function readBirth(value: unknown, now: number): string {
  const birth = textOf(value, 10);
  const time = /^\d{4}-\d\d-\d\d$/.test(birth) ? Date.parse(birth) : Number.NaN;
  // a day that doesn't exist moves into the next month
  const isDay = Number.isFinite(time) && new Date(time).toISOString().startsWith(birth);
  // Dates of this fixed form sort as text, so a plain comparison finds days in the future. Today
  // is accepted, and so is an age of exactly 130. An empty text fails the pattern: a saved date
  // can be changed here but not removed.
  if (!isDay || birth > moscowDay(now) || (ageOf(birth, now) ?? 0) > 130)
    throw new Refusal(400, "Укажите дату рождения.");
  return birth;
}

/** Null when the account has no date of birth. */
export function readAge({ one, now }: Service, account: string): number | null {
  const { birth = "" } = one<{ birth: string }>("select birth from accounts where id = ?", account) ?? {};
  return ageOf(birth, now());
}

/** Fails for an account without a name, which others would have to see on this action. */
export function needName({ one }: Service, account: string): void {
  // In SQL a null name doesn't satisfy the comparison either, so it is refused like an empty one.
  // The code in the answer lets a caller tell this refusal from others.
  if (!one("select 1 from accounts where id = ? and name <> ''", account))
    throw new Refusal(422, "Сначала заполните профиль: другая сторона должна видеть ваше имя.", {
      code: "profile-needed",
    });
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, now, atomic } = service;

  app.get("/api/me", (context) => {
    const id = context.var.account;
    const row = one<{ profile: string | null }>("select profile from accounts where id = ?", id);
    return context.json({ id, profile: row?.profile ? JSON.parse(row.profile) : null });
  });

  app.post("/api/profile", async (context) => {
    const profile = readProfile(await readBody(context));
    const { account } = context.var;
    // Both updates take effect together. With the first alone, an earlier general no to calls
    // could still stand against the box just saved.
    atomic(() => {
      run("update accounts set profile = ? where id = ?", JSON.stringify(profile), account);
      // from now on its box decides for everybody
      run("update call_preferences set calls = 1 where account = ? and peer = '*'", account);
    });
    return context.json({ ok: true });
  });

  app.get("/api/public-identity", (context) => {
    const identity = one<{ nickname: string; phone_visibility: string; phone: string }>(
      `select coalesce(nickname, '') as nickname, phone_visibility, ${phoneOf("accounts")} as phone
       from accounts where id = ?`,
      context.var.account,
    );
    return context.json({ ...identity });
  });

  app.post("/api/public-identity", async (context) => {
    const body = await readBody(context);
    const nickname = readNickname(service, body.nickname, context.var.account);
    const visibility = choiceOf(body.phone_visibility, phoneVisibilities);
    // SQL computes all new values from the old row, so iif sees the visibility from before this
    // update. Going from "none" to "all" sets phone_chosen to now; saving "all" again, or hiding
    // the number, leaves it alone. This keeps a number added later from replacing the one shown.
    run(
      `update accounts set nickname = ?, phone_chosen = iif(phone_visibility = 'none', ?, phone_chosen),
         phone_visibility = ? where id = ?`,
      nickname,
      now(),
      visibility,
      context.var.account,
    );
    return context.json({ ok: true });
  });

  interface Details {
    caption: string;
    accountType: string;
    birth: string;
    /**
     * SQLite has no booleans: exists gives 1 or 0, which the route turns into true or false.
     */
    avatar: number;
  }
  // The bare id in the inner query is that of accounts, since avatars has no such column. The cast
  // presumes that the account's row exists.
  const readDetails = (account: string) =>
    one<Details>(
      `select caption, account_type as accountType, birth, exists (select 1 from avatars where account = id) as avatar
       from accounts where id = ?`,
      account,
    ) as Details;

  app.get("/api/account-details", (context) => {
    const details = readDetails(context.var.account);
    return context.json({ ...details, avatar: details.avatar === 1, age: ageOf(details.birth, now()) });
  });

  app.post("/api/account-details", async (context) => {
    const body = await readBody(context);
    const old = readDetails(context.var.account);
    // A field that isn't sent keeps its old value, so a form can change one detail alone. The type
    // comes first because the limit for the caption depends on it.
    const accountType = choiceOf(body.accountType ?? old.accountType, accountTypes);
    const caption = body.caption === undefined ? old.caption : textOf(body.caption, mostRawLength).trim();
    const most = longestInformation[accountType];
    // counts visible characters: an emoji can consist of five code points
    if (body.birth === undefined && [...new Intl.Segmenter("ru").segment(caption)].length > most) {
      throw new Refusal(400, `Информация: не больше ${most} знаков.`);
    }
    run(
      "update accounts set caption = ?, account_type = ?, birth = ? where id = ?",
      caption,
      accountType,
      body.birth === undefined ? old.birth : readBirth(body.birth, now()),
      context.var.account,
    );
    return context.json({ ok: true });
  });
}
