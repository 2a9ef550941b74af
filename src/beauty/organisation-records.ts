/*
 * Turns the server's unchecked replies about beauty organisations into typed records, and roles
 * and statuses into Russian words. Both readers throw a message for the reader of the page when
 * the outer shape of a reply is wrong, while the fields inside are converted one by one. The list
 * and the details share one conversion for id, title and role, so an organisation reads the same
 * in both.
 */
import { isRecord, recordsOf, textOf } from "../kit/records";

/** What the server tells of beauty organisations. */

export interface BeautyOrganisation {
  id: string;
  title: string;
  /** The reader's role; in an invitation, the role that is offered. */
  role: string;
}

export interface BeautyBranch {
  id: string;
  title: string;
  address: string;
}

export interface BeautyStaffMember {
  /** The member's account. */
  peer: string;
  name: string;
  nickname: string;
  role: string;
  status: string;
  /** When the coming visits begin. */
  visits: readonly number[];
}

export interface OrganisationService {
  id: string;
  title: string;
  masterName: string;
  /** Whole rubles. */
  price: number;
  minutes: number;
  /** The master still works there. */
  isActive: boolean;
}

export interface OrganisationDetails extends BeautyOrganisation {
  branches: readonly BeautyBranch[];
  members: readonly BeautyStaffMember[];
  services: readonly OrganisationService[];
}

/**
 * Roles and statuses share this table. A word without an entry is shown as the server sent it, so
 * an unknown role doesn't leave an empty place.
 */
const labels: Record<string, string> = {
  owner: "Владелец",
  manager: "Администратор",
  master: "Мастер",
  pending: "Приглашён",
  active: "Активен",
  declined: "Отклонено / выход",
  revoked: "Доступ отозван",
};
/** A role or a status in words. */
export const labelOf = (value: string): string => labels[value] ?? value;

const readOrganisation = ({ id, title, role }: Record<string, unknown>): BeautyOrganisation => ({
  id: textOf(id),
  title: textOf(title),
  role: textOf(role),
});

export function readOrganisations(reply: unknown): readonly BeautyOrganisation[] {
  // An empty array passes and gives an empty list, which keeps "no organisations" apart from "not
  // read".
  if (!Array.isArray(reply)) throw new Error("Список организаций не прочитан. Обновите страницу.");
  return recordsOf(reply).map(readOrganisation);
}

export function readDetails(id: string, reply: unknown): OrganisationDetails {
  // Both levels are checked because `reply.org` is spread below.
  if (!isRecord(reply) || !isRecord(reply.org)) throw new Error("Организация не прочитана. Обновите страницу.");
  // The caller's `id` stands after the spread and so wins over one inside `reply.org`. Visits that
  // aren't an array become an empty list, and only a literal `true` makes a service active.
  return {
    ...readOrganisation({ ...reply.org, id }),
    branches: recordsOf(reply.branches).map((branch) => ({
      id: textOf(branch.id),
      title: textOf(branch.title),
      address: textOf(branch.address),
    })),
    members: recordsOf(reply.members).map(({ peer, name, nickname, role, status, visits }) => ({
      peer: textOf(peer),
      name: textOf(name),
      nickname: textOf(nickname),
      role: textOf(role),
      status: textOf(status),
      visits: Array.isArray(visits) ? visits.map(Number) : [],
    })),
    services: recordsOf(reply.services).map(({ id: service, title, master_name, price, duration, active }) => ({
      id: textOf(service),
      title: textOf(title),
      masterName: textOf(master_name),
      price: Number(price),
      minutes: Number(duration),
      isActive: active === true,
    })),
  };
}
