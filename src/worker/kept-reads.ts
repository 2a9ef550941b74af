import { isRecord } from "../kit/records";

/**
 * Every read whose answer the device keeps: one row each, by its path below /api/. The worker answers it from the copy
 * when there is no network, the preparation reads ahead what says so, in this order, and the tests of both sides go
 * through the rows.
 */
export interface KeptRead {
  /** Bytes, not JSON. */
  isMedia?: true;
  /** Read ahead for offline use: once, in these views, or for each row of a list that stands above. */
  ahead?: true | ReadInViews | ReadForEach;
  /** Its copies are about rows of that list, which is read ahead: this field of the address, or of each item, has their id. */
  about?: { list: string; as: string };
  /** What a copy may show of an item now; null leaves it out. */
  item?: ItemRule;
  /** The answer may also be a single item. */
  isAlone?: true;
  /** The field that names the message to which an item belongs: it is hidden and deleted with it. */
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

const ifPlanned: ItemRule = (entry, now) =>
  isRecord(entry) && entry.chat_event_id && isPast(entry.expires, now) ? null : entry;

const withPreview: ItemRule = (row, now) =>
  isRecord(row) && isPast(row.preview_expires, now) ? { ...row, preview: "Срок сообщения истёк" } : row;

const ifFeatured: ItemRule = (row, now) => (isRecord(row) && isPast(row.feature_expires, now) ? null : row);

const business = { list: "beauty-business/list", as: "business" };
const service = { list: "beauty/services", as: "service" };
const person = (as: string) => ({ list: "people", as });

export const keptReads: Record<string, KeptRead> = {
  // the preparation walks through these by itself
  me: {},
  inbox: { item: withPreview },
  thread: {},
  "chat-file": { isMedia: true },

  "chat-polls": { item: ifAlive, isAlone: true, message: "id" },
  "chat-events": { item: ifAlive, isAlone: true, message: "id" },
  // its view asks what this device has stopped
  "chat-live-locations": { isAlone: true },
  // no use without a network; but each upload begins with it, and only a read that comes this way reopens the line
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
  // a search without a network goes through the first of them
  listings: { ahead: { views: [{ mine: "all" }, { audience: "beauty" }] } },
  "listings/beauty-featured": { ahead: true, item: ifFeatured },
  "beauty/visits": { ahead: true },
  "beauty/services": { ahead: true, about: person("owner") },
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

  // taken names, which nobody asks for yet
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
