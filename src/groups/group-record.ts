import { isRecord, textOf } from "../kit/records";
import { type GroupAccess, type GroupFormat, groupFormats, type Membership, memberships } from "../model/communities";
import { memberName } from "../model/person";

/** Reads communities from the server's answers. */

export interface GroupRecord {
  /** Also the id of the community's conversation. */
  id: string;
  title: string;
  topic: string;
  format: GroupFormat;
  access: GroupAccess;
  description: string;
  rules: string;
  city: string;
  district: string;
  /** The name of the creator. */
  author: string;
  /** The account id of the creator. */
  owner: string;
  /** The membership of the signed-in account; null when it has never asked to join. */
  membership: Membership | null;
  /** The access of this member has expired. */
  ended: boolean;
  /** A demo community, whose conversation is a page of its own. */
  demoOnly: boolean;
}

const formatOf = (value: unknown): GroupFormat => groupFormats.find((format) => format === value) ?? "Чат";

function readGroup(row: unknown): GroupRecord[] {
  if (!isRecord(row) || !textOf(row.id)) return [];
  return [
    {
      id: textOf(row.id),
      title: textOf(row.title),
      topic: textOf(row.topic),
      format: formatOf(row.format),
      access: row.access === "open" ? "open" : "closed",
      description: textOf(row.description),
      rules: textOf(row.rules),
      city: textOf(row.city),
      district: textOf(row.district),
      author: textOf(row.author),
      owner: textOf(row.owner),
      membership: memberships.find((membership) => membership === row.membership) ?? null,
      ended: Boolean(row.ended),
      demoOnly: Boolean(row.demoOnly),
    },
  ];
}

export const readGroups = (reply: unknown): GroupRecord[] => (Array.isArray(reply) ? reply.flatMap(readGroup) : []);

export interface GroupMember {
  id: string;
  name: string;
  role: string;
}

export interface GroupInfo {
  group: { owner: string; format: GroupFormat; description: string; rules: string };
  members: GroupMember[];
}

/** The path below /api/. */
export const groupInfoPath = (group: string) => `group-info?${new URLSearchParams({ scope: "group", target: group })}`;

export function readGroupInfo(reply: unknown, failure = "Не удалось загрузить данные"): GroupInfo {
  if (!isRecord(reply) || !isRecord(reply.group) || !Array.isArray(reply.members)) throw new Error(failure);
  const { owner, format, description, rules } = reply.group;
  return {
    group: {
      owner: textOf(owner),
      format: formatOf(format),
      description: textOf(description),
      rules: textOf(rules),
    },
    members: reply.members
      .filter(isRecord)
      .map(({ id, name, role }) => ({ id: textOf(id), name: memberName(name), role: textOf(role) })),
  };
}
