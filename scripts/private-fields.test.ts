import { readdirSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";

/**
 * A browser stores the content of half-written fields in a plain file and offers it again later. So each field says
 * what the browser may store, and for private text that is "off".
 */
const source = resolve("src");
const fields = /<(?:textarea|input)\b[^>]*>/g;
/** The type may also be an expression that chooses between two kinds without text. */
const holdsNoText = /type="(?:checkbox|radio|file|hidden|range|color|\$\{[^}]*"checkbox" : "radio"\s*\})"/;

test("every field for text says what the browser may keep of it", () => {
  const files = readdirSync(source, { recursive: true, encoding: "utf8" }).filter((file) =>
    /(?<!\.test)\.(?:ts|html)$/.test(file),
  );
  const silent = files.flatMap((file) =>
    [...readFileSync(join(source, file), "utf8").matchAll(fields)]
      .filter(([field]) => !holdsNoText.test(field) && !field.includes("autocomplete="))
      .map(([field]) => `${file}: ${field}`),
  );
  expect(silent).toEqual([]);
});
