import { createHash } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";

/**
 * Puts a release of the Android app into the service's data, and returns its digest. The simulated shell reads its
 * build from the package.
 */
export function publishPackage(data: string, version: string, versionCode: number, more: object = {}): string {
  const url = `/quilba-${version}.apk`;
  const bytes = JSON.stringify({ version, versionCode });
  writeFileSync(join(data, url), bytes);
  writeFileSync(join(data, "mobile-release.json"), JSON.stringify({ url, version, versionCode, ...more }));
  return createHash("sha256").update(bytes).digest("hex");
}
