import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, resolve } from "node:path";
import { buildSite } from "../scripts/build.mjs";

/** Files of the source with their new text, or with a function that changes the old one. */
export type SourceChanges = Record<string, string | ((text: string) => string)>;

/** Builds the site from a copy of the source with these changes, as a later release would. */
export async function buildNext(site: string, changes: SourceChanges): Promise<void> {
  const copy = mkdtempSync(join(tmpdir(), "quilba-source-"));
  try {
    cpSync("src", join(copy, "src"), { recursive: true });
    for (const name of ["service", "node_modules"]) symlinkSync(resolve(name), join(copy, name));
    for (const [name, change] of Object.entries(changes)) {
      const file = join(copy, "src", name);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, typeof change === "string" ? change : change(readFileSync(file, "utf8")));
    }
    await buildSite(site, copy);
  } finally {
    rmSync(copy, { recursive: true, force: true });
  }
}

export const nextRelease = { SHELL: "quilba-shell-20991231-1-next", version: "3.0", versionCode: 999 };

/** The smallest change that makes another release. */
export const raised: SourceChanges = {
  "worker/release.ts": Object.entries(nextRelease)
    .map(([name, value]) => `export const ${name} = ${JSON.stringify(value)};`)
    .join("\n"),
};
