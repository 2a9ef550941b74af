/** The sections that the statistics tell apart, in the order of the dashboard. */

/** The sections of the app: the fragments of its address. */
export const appSections: Record<string, string> = {
  chats: "Мессенджер",
  calls: "Аудио и видео\u00ADзвонки",
  feed: "Лента",
  stories: "Сторис",
  reels: "Рилсы",
  vb: "Вирбала",
  dating: "Знакомства",
  beauty: "Lumessa",
  market: "Rozo-vozide",
  jobs: "Работа",
  suppliers: "Поставщики",
  deals: "Спрос и предло\u00ADжения",
  people: "Люди",
  couriers: "Курьеры",
  groups: "Сообщества",
  notebook: "Блокнот",
  calendar: "Календарь",
  bookings: "Брони\u00ADрования",
  clinics: "Клиники",
  places: "Места и Яндекс",
  saved: "Сохранённое",
  myposts: "Мои публикации",
  more: "Все разделы",
  privacy: "Конфиденци\u00ADальность",
  about: "О программе",
  tariffs: "Тарифы",
  features: "Возмож\u00ADности",
  suggestions: "Предло\u00ADжения",
};

/** Pages that stand beside the app. */
export const pageSections: Record<string, string> = {
  account: "Вход и безо\u00ADпасность",
  statistics: "Статистика",
  feedback: "Обратная связь",
  beauty_crm: "CRM Lumessa",
  interactive: "Помощники и игры",
  agreements: "Общие дела",
  catalog: "Каталог услуг",
  storage: "Хранилище",
  contacts: "Контакты",
  download: "Установка",
  other: "Другие страницы",
};

/** The section that an address belongs to. */
export function sectionOf({ pathname, hash }: Pick<Location, "pathname" | "hash">): string {
  const name = pathname.slice(1).replace(/\.html$/, "");
  if (name === "" || name === "index") {
    const fragment = hash.slice(1);
    return Object.hasOwn(appSections, fragment) ? fragment : "chats";
  }
  if (Object.hasOwn(appSections, name)) return name;
  if (name.startsWith("beauty-")) return "beauty_crm";
  return Object.hasOwn(pageSections, name) && name !== "beauty_crm" ? name : "other";
}
