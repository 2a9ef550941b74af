import type { OwnProfile } from "../app/app";
import { isAllowed } from "../forms/contact-fields";
import { isRecord, readList, textOf } from "../kit/records";
import { allRoles } from "../model/profile-fields";
import { type ProfileTerritory, primaryPlace, readTerritories, territoryCity } from "../territory/profile-territories";

/** The reader's own profile as its form uses it. The server keeps the lists in it as JSON texts. */

/** The body of POST /api/profile. */
export interface ProfileSaveRequest extends Omit<OwnProfile, "roles" | "territories" | "invite_allow"> {
  roles: string[];
  territories: ProfileTerritory[];
  invite_allow: string[];
}

const readTexts = (value: unknown) => readList(value).filter((item) => typeof item === "string");

export function readRoles(profile: Partial<OwnProfile>): string[] {
  const roles = readTexts(profile.roles);
  return roles.length > 0 ? roles : [profile.role || "Клиент"];
}

export const readInvited = (profile: Partial<OwnProfile>): string[] => readTexts(profile.invite_allow);

/** What the form changes. The main role and the main place follow from their lists. */
export type ProfileValues = Omit<ProfileSaveRequest, "role" | keyof ReturnType<typeof primaryPlace>>;

export const profileValues = (profile: Partial<OwnProfile>): ProfileValues => ({
  name: profile.name ?? "",
  roles: readRoles(profile),
  territories: readTerritories(profile),
  invite_policy: profile.invite_policy || "contacts",
  invite_allow: readInvited(profile),
  allow_messages: isAllowed(profile.allow_messages),
  allow_calls: isAllowed(profile.allow_calls),
  courier: profile.courier ?? "",
  bio: profile.bio ?? "",
});

/** By what an entry of these lists is known when two windows change it: a town by its name, whatever else is said of it. */
export function nameInProfile(entry: unknown): string {
  if (!isRecord(entry)) return String(entry);
  const [country, city] = [textOf(entry.country), textOf(entry.city)];
  return `${country}, ${territoryCity({ country, city })}`.toLowerCase();
}

/** The first of the roles is the main one, in the order of the form. */
export function profileRequest(values: ProfileValues): ProfileSaveRequest {
  const roles = allRoles.filter((role) => values.roles.includes(role));
  return { ...values, roles, role: roles[0] ?? "", ...primaryPlace(values.territories) };
}

/** What was sent to the server, in the form in which it gives a profile back. */
export function savedProfile({ roles, territories, invite_allow, ...request }: ProfileSaveRequest): OwnProfile {
  return {
    ...request,
    roles: JSON.stringify(roles),
    territories: JSON.stringify(territories),
    invite_allow: JSON.stringify(invite_allow),
  };
}
