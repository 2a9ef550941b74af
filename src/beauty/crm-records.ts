import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the CRM knows of a salon in one month, as the service tells it. Money is in kopecks, times are in ms. */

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

export type CrmPayload = Readonly<Record<string, unknown>>;

export interface CrmRecord {
  id: string;
  kind: RecordKind;
  /** Empty: of the whole organisation. */
  branch: string;
  /** Whoever changes it names the one that he has seen. */
  version: number;
  /** Only here because others mention it. */
  isArchived: boolean;
  payload: CrmPayload;
}

/** A client has booked it himself. */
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
  /** People who also work for others. */
  busyElsewhere: readonly { staff: string; start: number; end: number }[];
  /** For the owner. */
  audit: readonly { created: number; action: string; actor: string }[];
}

const isKind = (kind: unknown): kind is RecordKind => recordKinds.some((known) => known === kind);

const readPerson = ({ peer, name }: Record<string, unknown>): Person => ({ peer: textOf(peer), name: textOf(name) });

const readRecord = ({ id, kind, branch, version, archived, payload }: Record<string, unknown>): CrmRecord[] =>
  typeof id === "string" && isKind(kind) && isRecord(payload)
    ? [{ id, kind, branch: textOf(branch), version: Number(version) || 0, isArchived: Boolean(archived), payload }]
    : [];

/** In rubles there, and under words of its own. */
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
