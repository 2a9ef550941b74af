import type { Choice } from "../forms/choice-field";
import { textOf } from "../kit/records";
import type { CrmDetails, CrmPayload, CrmRecord, CrmState, RecordKind } from "./crm-records";

/** One organisation in one branch and month. */
export interface CrmPlace {
  /** Empty when the person has no organisation yet. */
  business: string;
  /** Empty for all branches together. */
  branch: string;
  /** "2026-12" */
  month: string;
}

/** The replies that the sections are drawn from. The `unknown` ones are read by the one panel that shows them. */
export interface CrmReplies {
  place: CrmPlace;
  details: CrmDetails;
  state: CrmState;
  loyalty: unknown;
  materials: unknown;
  documents: unknown;
}

export interface CrmView extends CrmReplies {
  /** The record whose form is open for a change. */
  editing: CrmRecord | null;
  /** The name of a client, an article or a colleague by its id. */
  name: (id: unknown) => string;
  find: (id: unknown) => CrmRecord | undefined;
  /** The records of a kind without the archived ones, in the server's order. */
  ofKind: (kind: RecordKind) => readonly CrmRecord[];
}

const titleOf = ({ name, title }: CrmPayload): string => textOf(name) || textOf(title);

export const emptyReplies = (place: CrmPlace): CrmReplies => ({
  place,
  details: { owner: "", branches: [], members: [], services: [] },
  state: { role: "", records: [], staff: [], onlineVisits: [], busyElsewhere: [], audit: [] },
  loyalty: null,
  materials: null,
  documents: null,
});

export function createView(replies: CrmReplies, editing: string | null): CrmView {
  const { details, state } = replies;
  const records = new Map(state.records.map((record) => [record.id, record]));
  const people = new Map([...details.members, ...state.staff].map(({ peer, name }) => [peer, name]));
  const kinds = new Map<RecordKind, CrmRecord[]>();
  for (const record of state.records) {
    if (record.isArchived) continue;
    const list = kinds.get(record.kind);
    if (list) list.push(record);
    else kinds.set(record.kind, [record]);
  }
  return {
    ...replies,
    editing: (editing && records.get(editing)) || null,
    find: (id) => records.get(textOf(id)),
    ofKind: (kind) => kinds.get(kind) ?? [],
    name(value) {
      const id = textOf(value);
      const record = records.get(id);
      return (record && titleOf(record.payload)) || people.get(id) || (id === details.owner ? "Владелец" : id);
    },
  };
}

/** Months are counted in UTC, so that they are the same for everybody in the salon. */
export function isInMonth(ms: unknown, month: string): boolean {
  const [year = 0, number = 1] = month.split("-").map(Number);
  return Number(ms) >= Date.UTC(year, number - 1) && Number(ms) < Date.UTC(year, number);
}

/** The month in which a record is shown; empty when it is shown in every month. */
export const monthOf = ({ start, date }: CrmPayload): string =>
  (typeof start === "number" ? new Date(start).toISOString() : textOf(date)).slice(0, 7);

export interface Price {
  kopecks: number;
  /** The branch has a price of its own. */
  isOwn: boolean;
}

export function priceOf(view: CrmView, item: CrmRecord, branch = view.place.branch): Price {
  const own = branch && view.ofKind("override").find((one) => one.branch === branch && one.payload.item === item.id);
  return { kopecks: Number((own || item).payload.price) || 0, isOwn: Boolean(own) };
}

export interface JournalRow {
  id: string;
  payload: CrmPayload;
  /** Null when a client has booked the visit online. */
  record: CrmRecord | null;
}

/** Visits of the salon's own journal, and those that clients have booked. */
export const visitRows = (view: CrmView): JournalRow[] => [
  ...view.ofKind("appointment").map((record) => ({ id: record.id, payload: record.payload, record })),
  ...view.state.onlineVisits.map(({ id, payload }) => ({ id, payload, record: null })),
];

export const monthVisits = (view: CrmView): JournalRow[] =>
  visitRows(view).filter(({ payload }) => isInMonth(payload.start, view.place.month));

export const doneVisits = (view: CrmView): JournalRow[] =>
  monthVisits(view).filter(({ payload }) => payload.status === "done");

export const sumOf = (rows: readonly { payload: CrmPayload }[], field = "price"): number =>
  rows.reduce((sum, { payload }) => sum + (Number(payload[field]) || 0), 0);

export const recordOptions = (view: CrmView, kind: RecordKind, type?: string): Choice[] =>
  view
    .ofKind(kind)
    .filter(({ payload }) => type === undefined || payload.type === type)
    .map(({ id, payload }) => [id, textOf(payload.title) || textOf(payload.name)]);

export const staffOptions = ({ details, state }: CrmView): Choice[] => [
  [details.owner, "Владелец"],
  ...state.staff
    .filter(({ peer }) => peer !== details.owner)
    .map(({ peer, name }): Choice => [peer, name || "Сотрудник"]),
];
