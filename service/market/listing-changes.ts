/*
 * Creates, edits and closes listings for the account of the session. Creation runs under a request
 * key, so a repeated form returns the first listing. An edit carries no key and is compared with
 * the stored row instead, which tells a repetition from an edit based on an older version. Both
 * answer with the listing as it is read back from the database, not with what was sent.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { isRecord } from "../../src/kit/records";
import { audienceChoices, productGroups } from "../../src/market/market-audience";
import { propertyRoles } from "../../src/market/market-property";
import {
  itemConditions,
  listingCategories,
  listingDays,
  listingKinds,
  listingLengths,
  mostPhotos,
  mostRubles,
  rentalPeriods,
  sellerTypes,
} from "../../src/model/listing";
import { limitingCountry } from "../../src/territory/location-countries";
import { choiceOf, idOf, idsIn, listOf, neededText, pointOf, readBody, textOf } from "../body";
import { once } from "../once";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { openOwnListing, readOwnListing } from "./listings";

const dayMs = 86_400_000;

/** Reads an amount from a field. It accepts everything that a number field does, such as "0012" and "1e3". */
export function rublesOf(value: unknown, { isWhole = false } = {}): number {
  // An empty field doesn't match the pattern and becomes NaN, whereas `Number("")` would make it a
  // price of 0. A minus sign doesn't match either, so no amount is negative.
  const text = textOf(value, 40).trim();
  const rubles = /^[\d.e+]+$/i.test(text) ? Number(text) : Number.NaN;
  // Written as a negation so that NaN is refused too: `rubles > mostRubles` would be false for it.
  // "1e999" becomes Infinity and fails here as well.
  if (!(rubles <= mostRubles)) throw new Refusal(400, "Укажите цену: от 0 до 1 000 000 000 000 ₽.");
  // For 850.5 this gives 85,050 and the amount is returned unchanged. For 1.005 it gives 100,
  // which is 0.005 away from the amount and is refused below. The small tolerance there allows for
  // binary fractions.
  const kopecks = Math.round(rubles * 100);
  if (isWhole && !Number.isInteger(rubles)) throw new Refusal(400, "Укажите цену в целых рублях.");
  if (Math.abs(kopecks / 100 - rubles) > 1e-7) throw new Refusal(400, "Укажите цену с точностью до копейки.");
  return kopecks / 100;
}

/** The fields that can be set both when creating and when editing a listing. */
const commonFields = (form: Record<string, unknown>) => ({
  title: neededText(form.title, listingLengths.title, "Заголовок"),
  body: neededText(form.body, listingLengths.body, "Описание и условия"),
  audiences: JSON.stringify([
    ...new Set(listOf(form.audiences ?? [], 30, (id) => choiceOf(id, idsIn(audienceChoices)))),
  ]),
  product_group: choiceOf(form.product_group ?? "general", idsIn(productGroups)),
  promotion_text: textOf(form.promotion_text, listingLengths.promotion_text).trim(),
});

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, now, atomic } = service;

  // The id links the photo to a listing, while the hash recognises the same picture under another
  // id.
  interface Photo {
    id: string;
    sha256: string;
  }
  /**
   * Finds a photo that the owner has uploaded. Others aren't accepted, because a listing makes its photos visible to
   * everybody.
   */
  const findPhoto = (id: string, account: string) =>
    one<Photo>(
      `select id, sha256 from files
       where id = ? and owner = ? and mime in ('image/jpeg', 'image/png', 'image/webp')`,
      id,
      account,
    );

  // Writes the listing and its photos as the callback of `once`. An undefined photo is one that
  // `findPhoto` didn't accept for this account.
  function addListing(account: string, form: Record<string, unknown>, photos: (Photo | undefined)[]): string {
    // A listing that asks for advertising waits as 'pending_ad' and gets no end date, since its
    // term hasn't begun.
    const isAdvertising = form.ad_requested === true;
    const days = Number(choiceOf(form.publication_days, listingDays.map(String)));
    const advertiser = textOf(form.advertiser, listingLengths.advertiser).trim();
    if (isAdvertising && !advertiser) throw new Refusal(400, "Укажите рекламодателя.");
    // The price must be whole here, though an edit also takes kopecks. Messages and calls are
    // switched off only by an exact false, so a missing field allows them. A term of 14 days ends
    // 14 × 86,400,000 = 1,209,600,000 ms from now.
    const listing = {
      id: randomUUID(),
      owner: account,
      created: now(),
      ...commonFields(form),
      status: isAdvertising ? "pending_ad" : "active",
      kind: choiceOf(form.kind, listingKinds),
      category: choiceOf(form.category, listingCategories),
      price: rublesOf(form.price, { isWhole: true }),
      seller_type: choiceOf(form.seller_type, sellerTypes),
      item_condition: choiceOf(form.item_condition, itemConditions),
      rental_period: choiceOf(form.rental_period, rentalPeriods),
      advertiser,
      // "the whole world" isn't a country
      country: limitingCountry(textOf(form.country, 100)),
      city: textOf(form.city, 100).trim(),
      district: textOf(form.district, 100).trim(),
      ...pointOf(form),
      allow_messages: form.allow_messages === false ? 0 : 1,
      allow_calls: form.allow_calls === false ? 0 : 1,
      publication_days: days,
      published_until: isAdvertising ? null : now() + days * dayMs,
    };
    insertRow(service, "listings", listing);
    // The index becomes `place`, which preserves the chosen order. A missing photo is noticed only
    // after the row has been inserted, so the refusal relies on the surrounding call to undo that
    // insert.
    for (const [place, photo] of photos.entries()) {
      if (!photo) throw new Refusal(410, "Фотография недоступна. Выберите её заново.");
      run("insert into listing_photos (listing, place, file) values (?, ?, ?)", listing.id, place, photo.id);
    }
    return listing.id;
  }

  app.post("/api/listings", async (context) => {
    // The photos are taken out of `form` because their ids change with each upload and would make
    // a repeated form look different.
    const { requestId = randomUUID(), photos: ids = [], ...form } = await readBody(context);
    const { account } = context.var;
    // A photo that isn't found stays in the list as undefined, so the others keep their places and
    // `addListing` can refuse the form.
    const photos = listOf(ids, mostPhotos, (id) => findPhoto(idOf(id), account));
    // a form that returns after a crash uploads its photos again, so photos are compared by their bytes
    const body = { ...form, photos: photos.map((photo) => photo?.sha256 ?? null) };
    // For a known key the callback is skipped and the first id returned. The photos just uploaded
    // then belong to no listing.
    const { id } = once(service, { account, call: "listing", key: idOf(requestId), body }, () => ({
      id: addListing(account, form, photos),
    }));
    // the second copies of the photos aren't used by any listing
    for (const photo of photos) if (photo) run("insert or ignore into unused_files (id) values (?)", photo.id);
    return context.json(readOwnListing(service, account, id));
  });

  app.post("/api/listings/edit", async (context) => {
    const { id, expected, property_role, ...form } = await readBody(context);
    const { account } = context.var;
    // The fields are checked before the transaction, so a malformed form is refused without
    // touching the listing.
    const wanted = { ...commonFields(form), price: rublesOf(form.price) };
    atomic(() => {
      const listing = openOwnListing(service, account, id);
      // The role can change only for real estate. Otherwise the stored value is carried over, so
      // it never counts as a difference.
      const role =
        listing.category === "Недвижимость" && property_role !== undefined
          ? choiceOf(property_role, idsIn(propertyRoles))
          : listing.property_role;
      const next = { ...wanted, property_role: role };
      // Compares strictly with the stored columns. Audiences are JSON text there, so the same ones
      // in another order count as a change.
      const isSame = (fields: object) =>
        Object.entries(fields).every(([name, value]) => listing[name as keyof typeof listing] === value);
      // the answer to the same edit was lost, so the form still names the old version
      if (isSame(next)) return;
      // Without a usable `expected` these defaults remain, and they match only a listing with an
      // empty title, an empty text and a price of 0. Any other is refused as changed.
      const seen: Record<string, unknown> = { title: "", body: "", price: 0, ...(isRecord(expected) && expected) };
      // The form sends an array, the column holds text. An empty array is truthy, so it becomes
      // "[]" as well.
      if (seen.audiences) seen.audiences = JSON.stringify(seen.audiences);
      // Only fields that an edit writes are compared, and one that `expected` leaves out isn't
      // checked. If the form still expects no audiences but '["it"]' is stored, the edit is
      // refused even when it is about the price.
      if (!isSame(Object.fromEntries(Object.entries(seen).filter(([name]) => Object.hasOwn(next, name)))))
        throw new Refusal(409, "Объявление уже изменено в другом окне. Откройте его заново.");
      // The column names come from `next`, which is built above, and not from the request. The
      // values are bound as parameters.
      const names = Object.keys(next);
      run(`update listings set ${names.map((name) => `${name} = @${name}`)} where id = @id`, { ...next, id });
    });
    return context.json(readOwnListing(service, account, String(id)));
  });

  app.post("/api/listings/close", async (context) => {
    // Somebody else's listing is refused here. The update doesn't look at the old status, so
    // closing twice succeeds.
    const { id } = openOwnListing(service, context.var.account, (await readBody(context)).id);
    run("update listings set status = 'closed' where id = ?", id);
    return context.json({ ok: true });
  });
}
