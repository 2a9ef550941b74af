/** The names under which records lie in the database. */
export const snapshotKey = (owner: string, path: string): string => JSON.stringify([owner, path]);

/** Splits a key into owner and path; null for a key that this store hasn't written. */
export function readSnapshotKey(key: string): [owner: string, path: string] | null {
  try {
    const parts: unknown = JSON.parse(key);
    if (!Array.isArray(parts)) return null;
    const [owner, path]: unknown[] = parts;
    return typeof owner === "string" && typeof path === "string" ? [owner, path] : null;
  } catch {
    return null;
  }
}
