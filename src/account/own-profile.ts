import type { OwnProfile } from "../app/app";
import { readList } from "../kit/records";
import type { ProfileTerritory } from "../territory/profile-territories";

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

/** What was sent to the server, in the form in which it gives a profile back. */
export function savedProfile({ roles, territories, invite_allow, ...request }: ProfileSaveRequest): OwnProfile {
  return {
    ...request,
    roles: JSON.stringify(roles),
    territories: JSON.stringify(territories),
    invite_allow: JSON.stringify(invite_allow),
  };
}
