import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the server tells of a salon in one month. Money is in kopecks, times are in ms. */

export const recordKinds = [
  "client",
  "resource",
  "schedule",
  "appointment",
  "catalog",
  "override",
  "promotion",
  "income",
  "expense",
  "salary",
] as const;
export type RecordKind = (typeof recordKinds)[number];

/** Records of these kinds belong to the whole organisation, whatever branch is on the screen. */
export const commonKinds: readonly RecordKind[] = ["client", "catalog", "salary"];

export type CrmPayload = Readonly<Record<string, unknown>>;

export interface CrmRecord {
  id: string;
  kind: RecordKind;
  /** Empty when the record belongs to the whole organisation. */
  branch: string;
  /** A change names the version that it was made from; the server refuses an old one. */
  version: number;
  /** Archived records come along only because others refer to them. */
  isArchived: boolean;
  payload: CrmPayload;
}

/** A visit that a client has booked online. */
export interface CrmOnlineVisit {
  id: string;
  branch: string;
  payload: CrmPayload;
}

interface Person {
  peer: string;
  name: string;
}

export interface CrmDetails {
  owner: string;
  branches: readonly { id: string; title: string; address: string }[];
  members: readonly Person[];
  services: readonly { id: string; title: string }[];
}

export interface CrmState {
  role: string;
  records: readonly CrmRecord[];
  staff: readonly Person[];
  onlineVisits: readonly CrmOnlineVisit[];
  /** When people of this salon work for others. */
  busyElsewhere: readonly { staff: string; start: number; end: number }[];
  /** Only the owner gets it. */
  audit: readonly { created: number; action: string; actor: string }[];
}

const isKind = (kind: unknown): kind is RecordKind => recordKinds.some((known) => known === kind);

const readPerson = ({ peer, name }: Record<string, unknown>): Person => ({ peer: textOf(peer), name: textOf(name) });

const readRecord = ({ id, kind, branch, version, archived, payload }: Record<string, unknown>): CrmRecord[] =>
  typeof id === "string" && isKind(kind) && isRecord(payload)
    ? [{ id, kind, branch: textOf(branch), version: Number(version) || 0, isArchived: Boolean(archived), payload }]
    : [];

/** The server tells of online visits in rubles and in other words than of the salon's own. */
const readVisit = ({ id, branch, ...visit }: Record<string, unknown>): CrmOnlineVisit => ({
  id: textOf(id),
  branch: textOf(branch),
  payload: {
    ...visit,
    price: Number(visit.price) * 100,
    status: visit.status === "completed" ? "done" : visit.status,
    service: visit.title,
  },
});

export function readDetails(reply: unknown): CrmDetails {
  if (!isRecord(reply) || !isRecord(reply.org)) throw new Error("Сервер не прислал данные организации. Повторите.");
  return {
    owner: textOf(reply.org.owner),
    branches: recordsOf(reply.branches).map(({ id, title, address }) => ({
      id: textOf(id),
      title: textOf(title),
      address: textOf(address),
    })),
    members: recordsOf(reply.members).map(readPerson),
    services: recordsOf(reply.services).map(({ id, title }) => ({ id: textOf(id), title: textOf(title) })),
  };
}

export function readState(reply: unknown): CrmState {
  if (!isRecord(reply) || !isRecord(reply.org)) throw new Error("Сервер не прислал журнал. Повторите.");
  return {
    role: textOf(reply.org.role),
    records: recordsOf(reply.records).flatMap(readRecord),
    staff: recordsOf(reply.staff).map(readPerson),
    onlineVisits: recordsOf(reply.onlineVisits).map(readVisit),
    busyElsewhere: recordsOf(reply.busyElsewhere).map(({ staff, start, end }) => ({
      staff: textOf(staff),
      start: Number(start),
      end: Number(end),
    })),
    audit: recordsOf(reply.audit).map(({ created, action, actor }) => ({
      created: Number(created),
      action: textOf(action),
      actor: textOf(actor),
    })),
  };
}
