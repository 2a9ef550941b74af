import type { ApiCallOptions, App } from "../app/app";
import { closeWhenGone, openDialog } from "../kit/dialogs";
import { fill, html, type Markup } from "../kit/html";
import { money } from "../kit/money";
import { isRecord, messageOf, recordsOf, statusOf } from "../kit/records";
import { loading } from "../kit/screen-parts";
import { type PublicPerson, readPeople } from "../model/person";
import { publicationKinds } from "../model/publication";

/**
 * What another member shows to everybody, and what he has published for the reader. All of it comes from lists that the
 * server has filtered already.
 */

type Row = Record<string, unknown>;

export interface PublicContactModel {
  id: string;
  name: string;
  nickname: string;
  type: string;
  bio: string;
  phone: string;
  city: string;
  posts: Row[];
  listings: Row[];
  services: Row[];
  /** File ids. */
  photos: string[];
}

const text = (value: unknown): string => (typeof value === "string" || typeof value === "number" ? String(value) : "");
const isSafeId = (value: unknown): value is string => typeof value === "string" && /^[A-Za-z0-9_-]{1,200}$/.test(value);

export function publicContactModel(
  person: PublicPerson,
  { posts, listings, services }: { posts?: unknown; listings?: unknown; services?: unknown } = {},
): PublicContactModel {
  const id = text(person.id);
  const own = (list: unknown) => recordsOf(list).filter(({ owner, author }) => owner === id || author === id);
  const nickname = text(person.nickname);
  const types: Record<string, string> = { business: "Бизнес-аккаунт", personal: "Личный аккаунт" };
  const ownPosts = own(posts).filter(({ deleted }) => !deleted);
  const ownListings = own(listings);
  const pictures = ownPosts.flatMap(({ media, media_mime }) => (text(media_mime).startsWith("image/") ? [media] : []));
  const photos = ownListings.flatMap(({ photos: files }) => (Array.isArray(files) ? (files as unknown[]) : []));
  return {
    id,
    name: text(person.name) || nickname || "Участник QUILBA",
    nickname: nickname && `@${nickname.replace(/^@/, "")}`,
    type: types[text(person.account_type)] ?? "Тип аккаунта не указан",
    bio: text(person.bio),
    phone: text(person.phone),
    city: [text(person.country), text(person.city)].filter(Boolean).join(", "),
    posts: ownPosts,
    listings: ownListings,
    services: own(services),
    photos: [...new Set([...pictures, ...photos].filter(isSafeId))],
  };
}

/** A price that is no number is shown as it came. */
function priceLabel(price: unknown): string {
  const amount = text(price);
  return amount && (Number.isFinite(Number(amount)) ? money(Number(amount)) : `${amount} ₽`);
}

const section = (title: string, lines: string[]): Markup =>
  html`<section><h3>${title}</h3>${
    lines.length > 0
      ? lines.map((line) => html`<p dir="auto">${line}</p>`)
      : html`<p>Доступных записей в загруженной выборке нет.</p>`
  }</section>`;

const joined = (...parts: unknown[]): string => parts.map(text).filter(Boolean).join(" · ");

const profile = (shown: PublicContactModel, isPartMissing: boolean): Markup => html`
  <img class="avatar" src="/api/peer-avatar?${new URLSearchParams({ peer: shown.id }).toString()}" width="80" height="80" alt="Публичная фотография профиля">
  ${[shown.nickname, shown.type].filter(Boolean).map((line) => html`<p>${line}</p>`)}
  ${shown.bio && html`<p class="about" dir="auto">${shown.bio}</p>`}
  ${shown.city && html`<p>Место: ${shown.city}</p>`}
  ${shown.phone && html`<p>Публичный телефон: ${shown.phone}</p>`}
  <p>Доступные фотографии в загруженных публикациях: ${shown.photos.length}</p>
  ${
    shown.photos.length > 0 &&
    html`<div class="gallery">${shown.photos.map((id) => html`<img src="/api/files/${encodeURIComponent(id)}" loading="lazy" alt="Опубликованная фотография">`)}</div>`
  }
  ${section(
    "Объявления",
    shown.listings.map(({ title, price }) => joined(title, priceLabel(price))),
  )}
  ${section(
    "Услуги и прайс",
    shown.services.map(({ title, price, business_title }) => joined(title, priceLabel(price), business_title)),
  )}
  ${section(
    "Публикации",
    shown.posts.map(({ body }) => text(body) || "Фото или видео"),
  )}
  <p class="hint">Показаны только записи, доступные вам. Выборка сервера ограничена; это не полный счётчик всех материалов аккаунта.</p>
  ${isPartMissing && html`<p class="form-error error">Часть разделов не загрузилась. Закройте профиль и повторите при подключении.</p>`}`;

export interface PublicProfileOptions {
  peer: string;
  /** Reads /api/ plus path. Fails with the status of a refusal. */
  read: (path: string, options?: Pick<ApiCallOptions, "serverFirst">) => Promise<unknown>;
  /** The screen from which the profile was opened is still there, for the same account. */
  isCurrent: () => boolean;
}

/** Reads what the member has published, in parts: one that fails leaves the others. */
const readPublished = ({ peer, read }: Pick<PublicProfileOptions, "peer" | "read">) =>
  Promise.allSettled([
    ...publicationKinds.map((kind) => read(`posts?kind=${kind}`)),
    // the device knows only the newest of all listings
    read(`listings?${new URLSearchParams({ owner: peer })}`, { serverFirst: true }),
    read("beauty/services"),
  ]);

/** Removes photos that a member doesn't have, or not for this reader. */
export function dropMissingPhotos(place: HTMLElement): void {
  place.addEventListener("error", ({ target }) => target instanceof HTMLImageElement && target.remove(), {
    capture: true,
  });
}

export interface ShownProfile {
  name: string;
  content: Markup;
}

/** Reads a profile. Fails with the reason why it can't be shown. */
export async function readPublicProfile(options: Pick<PublicProfileOptions, "peer" | "read">): Promise<ShownProfile> {
  const { peer, read } = options;
  const readAccount = async () => {
    const me = await read("me");
    return isRecord(me) ? me.id : undefined;
  };
  // side by side: on a slow line each step takes seconds
  const published = readPublished(options);
  // without a network the device knows this person from the list of all
  const readPerson = () => read(`people?${new URLSearchParams({ id: peer })}`).catch(async () => read("people"));
  const [account, people] = await Promise.all([readAccount(), readPerson()]);
  const person = readPeople(people).find(({ id }) => id === peer);
  if (!person) throw new Error("Профиль недоступен или скрыт владельцем.");
  const parts = await published;
  if ((await readAccount()) !== account) throw new Error("Аккаунт изменился. Откройте профиль заново.");
  const failures = parts.flatMap((part) => (part.status === "rejected" ? [statusOf(part.reason)] : []));
  if (failures.some((status) => status === 401 || status === 403))
    throw new Error("Доступ к профилю изменился. Откройте его заново.");
  const [posts, reels, stories, listings, services] = parts.map((part) =>
    part.status === "fulfilled" ? recordsOf(part.value) : [],
  );
  const all = [posts, reels, stories].flatMap((list) => list ?? []);
  const shown = publicContactModel(person, { posts: all, listings, services });
  return { name: shown.name, content: profile(shown, failures.length > 0) };
}

/** Answers with the dialog once it shows the profile or says why not; with nothing when the reader has gone on meanwhile. */
export async function openPublicContactProfile(options: PublicProfileOptions): Promise<HTMLDialogElement | undefined> {
  const { peer, isCurrent } = options;
  if (!isSafeId(peer) || !isCurrent()) return undefined;
  const dialog = openDialog(html`<dialog class="public-profile" aria-label="Публичный профиль контакта">
    <h2>Профиль контакта</h2><div>${loading("Загружаем публичные сведения…")}</div>
    <button class="secondary" type="button" data-close>Закрыть</button></dialog>`);
  closeWhenGone(dialog, isCurrent);
  dropMissingPhotos(dialog);
  const filled = await readPublicProfile(options).catch((error: unknown) => ({
    name: null,
    content: html`<p class="form-error error" role="alert">${messageOf(error)}</p>`,
  }));
  const [title, body] = dialog.children;
  if (!dialog.open || !isCurrent() || !title || !body) return undefined;
  if (filled.name !== null) title.textContent = filled.name;
  fill(body, filled.content);
  return dialog;
}

export function openSection(app: App) {
  const place = () => JSON.stringify([app.getOwner(), app.state.route, app.state.chat]);
  return {
    actions: {
      publicProfile(peer: string): void {
        const owner = app.getOwner();
        const opened = place();
        // the dialog itself says how far it is
        void openPublicContactProfile({
          peer,
          read: (path, options) => app.api(path, undefined, owner, options),
          isCurrent: () => owner !== null && place() === opened,
        });
      },
    },
  };
}
