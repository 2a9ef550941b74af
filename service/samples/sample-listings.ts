/*
 * Fills the market with sample listings and their photos, likes, comments and reviews. The data
 * stand in one array with short account names and ages in minutes; addSampleListings turns these
 * into account ids and timestamps and inserts each listing before the rows that refer to it. Ids
 * come from the position in the array.
 */
import type { Listing } from "../../src/model/listing";
import { insertRow, type Service } from "../service";
import { addSampleFile, type SampleFile } from "./sample-files";

/** Sample listings, one of each kind. They never expire, so that the market is never empty. */

type Fields = "kind" | "category" | "title" | "body" | "price" | "city" | "district";
/**
 * The fields in Fields are required, while the other columns of a listing are optional and get
 * their defaults in addSampleListings.
 */
type SampleListing = Pick<Listing, Fields> &
  Partial<Omit<Listing, Fields | "photos">> & {
    /**
     * The short name, such as "anna"; idOf makes the account id from it. The same holds for the
     * names in likedBy, comments and reviews.
     */
    owner: string;
    /** How many minutes ago it was published. */
    ago: number;
    point: [lat: number, lng: number];
    /**
     * Replaces the photos of Listing, which Omit takes out above, with names of sample files.
     * Their order becomes the place of each photo, starting at 0.
     */
    photos?: SampleFile[];
    likedBy?: string[];
    comments?: [author: string, text: string][];
    reviews?: [author: string, rating: number, text: string][];
  };

/** Advertising can't be bought yet, so this example stays forever. */
const forGood = Date.UTC(2100, 0, 1);

/**
 * The order matters: the third entry becomes sample-listing-3 and its comments sample-listing-3-1
 * and sample-listing-3-2. An entry put in between would shift the ids of all that follow.
 */
const listings: SampleListing[] = [
  {
    owner: "anna",
    ago: 45,
    kind: "Работа",
    category: "Доставка",
    price: 2400,
    seller_type: "business",
    title: "Пеший курьер в пекарню «Колос», утро",
    body: "С семи до одиннадцати: двенадцать адресов вокруг Кремлёвской, сумка наша. Хлеб к завтраку тоже наш.",
    city: "Казань",
    district: "Вахитовский",
    point: [55.7903, 49.1147],
  },
  {
    owner: "olga",
    ago: 130,
    kind: "Продаю",
    category: "Бьюти",
    price: 1490,
    seller_type: "business",
    title: "Крем-маски для рук, набор из двух банок",
    body: "Липа и овёс, без отдушки. Банка по 200 мл, хватает на месяц работы в кабинете.",
    city: "Казань",
    district: "Советский",
    point: [55.8121, 49.1926],
    photos: ["cream.jpg"],
    item_condition: "new",
    product_group: "preparations",
    audiences: ["private_beauty", "salons", "nails"],
    promotion_text: "третий набор вдвое дешевле",
    feature_expires: forGood,
    likedBy: ["marina"],
  },
  {
    owner: "marina",
    ago: 310,
    kind: "Продаю",
    category: "Товары",
    price: 18_500,
    item_condition: "used",
    title: "Кожаное кресло честерфилд, почти новое",
    body: "Натуральная кожа, каркас из бука. Стояло в кабинете, животных дома нет. Есть маленькая царапина на левом подлокотнике.\n\nСамовывоз с третьего этажа, лифт грузовой. Помогу донести до машины.",
    city: "Санкт-Петербург",
    district: "Василеостровский",
    point: [59.9412, 30.2571],
    photos: ["chair.jpg", "chair-back.jpg", "chair-side.jpg"],
    likedBy: ["sonya", "timur", "ilya"],
    comments: [
      ["ilya", "Какая ширина? У нас узкая дверь"],
      ["marina", "Восемьдесят два сантиметра, ножки откручиваются"],
    ],
  },
  {
    owner: "ilya",
    ago: 1270,
    kind: "Аренда",
    category: "Недвижимость",
    price: 3500,
    rental_period: "daily",
    title: "Светлая студия у парка «Чёрное озеро»",
    body: "Четвёртый этаж, окна во двор. Двуспальная кровать, кухня, стиральная машина. Заезд после 14:00, ключи передаю лично.",
    city: "Казань",
    district: "Вахитовский",
    point: [55.7958, 49.1189],
    photos: ["flat.jpg"],
    property_role: "owner",
    likedBy: ["marina"],
    reviews: [["marina", 5, "Тихо, чисто, до Кремля десять минут пешком."]],
  },
  {
    owner: "sonya",
    ago: 2600,
    kind: "Ищу",
    category: "Доставка",
    price: 1800,
    title: "Отвезти стол с Лесной на Баумана, нужен фургон",
    body: "Круглый дубовый стол и два стула. Грузим вдвоём, лифта нет, второй этаж. Удобно в субботу до обеда.",
    city: "Казань",
    district: "Советский",
    point: [55.8009, 49.1763],
    photos: ["table.jpg"],
  },
  {
    owner: "sonya",
    ago: 5200,
    kind: "Услуга",
    category: "Другое",
    price: 1500,
    title: "Переплёт и ремонт книг",
    body: "Верну корешок, подклею листы, сделаю новый переплёт: лён, кожа или бумага. Срок от трёх дней, цена за обычную книгу.",
    city: "Казань",
    district: "Вахитовский",
    point: [55.7862, 49.1305],
    likedBy: ["olga", "anna"],
    reviews: [
      ["ilya", 5, "Собрала рассыпавшийся словарь, листы все на месте."],
      ["anna", 4, "Красиво, но ждала на день дольше."],
    ],
  },
];

const idOf = (name: string) => `sample-${name}`;

export function addSampleListings(service: Service): void {
  const insert = (table: string, row: Record<string, unknown>) => insertRow(service, table, row);
  for (const [index, sample] of listings.entries()) {
    // What is taken out by name here is converted below or goes into other tables. Everything left
    // in fields is inserted as a column of listings, so a new helper property has to be taken out
    // here too.
    const {
      owner,
      ago,
      point,
      photos = [],
      likedBy = [],
      comments = [],
      reviews = [],
      audiences = [],
      ...fields
    } = sample;
    const [lat, lng] = point;
    const listing = `sample-listing-${index + 1}`;
    // An age of 45 minutes puts the listing 2,700,000 ms before now.
    const created = service.now() - ago * 60_000;
    // The defaults stand before the spread, so that a sample's own values win: the courier job
    // stays "business", while the armchair, which names no seller type, becomes "personal". The
    // audiences are stored as JSON text, "[]" if there are none.
    insert("listings", {
      id: listing,
      owner: idOf(owner),
      created,
      status: "active",
      publication_days: 30,
      country: "Россия",
      seller_type: "personal",
      item_condition: "unspecified",
      rental_period: "unspecified",
      ...fields,
      lat,
      lng,
      audiences: JSON.stringify(audiences),
    });
    for (const [place, photo] of photos.entries())
      insert("listing_photos", { listing, place, file: addSampleFile(service, idOf(owner), photo) });
    for (const name of likedBy) insert("listing_likes", { listing, account: idOf(name), created });
    // Comments follow the listing a minute apart: the first is one minute younger than it, the
    // second two. A listing needs to be older in minutes than its number of comments, or the last
    // ones would lie in the future.
    for (const [place, [author, body]] of comments.entries())
      insert("listing_comments", {
        id: `${listing}-${place + 1}`,
        listing,
        author: idOf(author),
        body,
        created: created + (place + 1) * 60_000,
      });
    // All reviews of a listing get the same time, one minute after its publication.
    for (const [author, rating, body] of reviews)
      insert("listing_reviews", { listing, author: idOf(author), rating, body, updated: created + 60_000 });
  }
}
