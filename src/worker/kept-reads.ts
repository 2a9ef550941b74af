import { isRecord } from "../kit/records";

/**
 * Every read whose answer the device keeps: one row each, by its path below /api/. Without a network the worker
 * answers it from the saved copy. The preparation for offline use reads the rows with `ahead` in this order.
 */
export interface KeptRead {
  /** The answer is bytes, not JSON. */
  isMedia?: true;
  /** How the preparation reads it ahead: once, in these views, or for each row of a list that stands above. */
  ahead?: true | ReadInViews | ReadForEach;
  /** The page opens with what there is in the user's own town, so that answer is read ahead as well. */
  opensInTown?: true;
  /** The list whose rows this read is about, and the field of the address, or of each item, that has the row's id. */
  about?: { list: string; as: string };
  /** Answers what a copy may show of an item now; null leaves the item out. */
  item?: ItemRule;
  /** The answer may also be a single item. */
  isAlone?: true;
  /** The field that names the message of an item: the item is hidden and deleted with that message. */
  message?: string;
}

export interface ReadInViews {
  /** The fields of each address. */
  views: readonly Record<string, string>[];
}

export interface ReadForEach extends Partial<ReadInViews> {
  list: string;
  /** The field of the address that takes the row's id. */
  as: string;
  /** The rows carry attachments: this field of /api/chat-file takes their id. */
  file?: string;
}

type ItemRule = (item: unknown, now: number) => unknown;

export const isPast = (time: unknown, now: number): boolean => typeof time === "number" && time <= now;

const ifAlive: ItemRule = (item, now) => (isRecord(item) && (item.deleted || isPast(item.expires, now)) ? null : item);

/** A place that is no longer shared keeps its card, without the point. */
const ifShared: ItemRule = (place, now) => {
  if (!isRecord(place) || isPast(place.expires, now)) return null;
  return isPast(place.endsAt, now) ? { ...place, active: false, lat: null, lng: null, accuracy: null } : place;
};

const ifPlanned: ItemRule = (entry, now) =>
  isRecord(entry) && entry.chat_event_id && isPast(entry.expires, now) ? null : entry;

const withPreview: ItemRule = (row, now) =>
  isRecord(row) && isPast(row.preview_expires, now) ? { ...row, preview: "Срок сообщения истёк" } : row;

const ifFeatured: ItemRule = (row, now) => (isRecord(row) && isPast(row.feature_expires, now) ? null : row);

const business = { list: "beauty-business/list", as: "business" };
const service = { list: "beauty/services", as: "service" };
const person = (as: string) => ({ list: "people", as });

export const keptReads: Record<string, KeptRead> = {
  // the preparation has code of its own for these
  me: {},
  inbox: { item: withPreview },
  thread: {},
  "chat-file": { isMedia: true },

  "chat-polls": { item: ifAlive, isAlone: true, message: "id" },
  "chat-events": { item: ifAlive, isAlone: true, message: "id" },
  // the copy is shown without the places that this device has stopped sharing
  "chat-live-locations": { item: ifShared, isAlone: true },
  // of no use without a network. But each upload begins with it, and the reads of this table prove that the server is
  // back
  "upload-staging": {},
  "files/*": { isMedia: true },
  avatar: { isMedia: true },
  "peer-avatar": { isMedia: true, about: person("peer") },
  "account-details": {},
  people: { ahead: true, about: person("id") },
  "address-book": { ahead: true },
  "address-book/members": { ahead: true },
  groups: {},
  "group-invite": {},
  events: { ahead: true, item: ifPlanned, message: "chat_event_id" },
  "calendar-preferences": { ahead: true },
  "rental-bookings/mine": { ahead: true },
  storage: { ahead: true },
  highlights: { ahead: true, about: person("owner") },
  "calls/history": { ahead: true },
  "calls/missed": {},
  posts: { item: ifAlive, about: person("author") },
  // without a network a search goes through the first of these views
  listings: { ahead: { views: [{ mine: "all" }, { audience: "beauty" }] } },
  "listings/beauty-featured": { ahead: true, item: ifFeatured },
  "beauty/visits": { ahead: true },
  "beauty/services": { ahead: true, opensInTown: true, about: person("owner") },
  "beauty/slots": { about: service },
  "beauty/my-slots": { ahead: true },
  "beauty/waitlist/options": { about: service },
  "beauty-business/list": { ahead: true },
  "beauty-business/invitations": { ahead: true },
  "beauty-business/details": { ahead: business },
  "beauty-business/stock": { ahead: business },
  "beauty-crm/state": { about: business },
  "beauty-crm/loyalty": { about: business },
  "beauty-crm/materials": { about: business },
  "beauty-crm/documents": { about: business },
  "beauty-crm/service-room": { about: business },
  notebooks: { ahead: true },
  notes: {
    ahead: { list: "notebooks", as: "notebook", views: [{}, { state: "active" }, { state: "archive" }], file: "note" },
  },

  // these names are reserved: no screen reads them yet
  chats: {},
  calendar: {},
  bookings: {},
  "beauty/organizations": {},
  "beauty/stock": {},
  "beauty/waitlist": {},
  "beauty/waitlist/requests": {},
};

/** The row of a path; undefined when the device keeps nothing of it. */
export function keptReadAt(path: string): KeptRead | undefined {
  const name = path.startsWith("/api/") ? path.slice("/api/".length) : "";
  const key = /^files\/[A-Za-z0-9_-]{1,200}$/.test(name) ? "files/*" : name;
  return Object.hasOwn(keptReads, key) ? keptReads[key] : undefined;
}
