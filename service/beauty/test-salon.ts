/*
 * Writes a small salon straight into the tables, without going through the routes, and returns its
 * three people for a test to act as.
 */
import type { openTestService } from "../test-service";

/** Anna's salon with two branches, its administrator Boris, and the master Vera. */
export function foundSalon({ service, person }: Pick<ReturnType<typeof openTestService>, "service" | "person">) {
  const [anna, boris, vera] = [person("Анна"), person("Борис"), person("Вера")];
  service.run("insert into beauty_orgs values ('o', 'Студия', ?, 0)", anna.account);
  for (const branch of ["north", "south"])
    service.run("insert into beauty_branches values (?, 'o', ?, 'Казань')", branch, branch);
  // Both are accepted at once, since the office's list of staff takes no other status.
  for (const [member, role] of [
    [boris, "manager"],
    [vera, "master"],
  ] as const)
    service.run("insert into beauty_members values ('o', ?, ?, 'accepted')", member.account, role);
  return { anna, boris, vera };
}
