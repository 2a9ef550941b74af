// The operator of this installation, from operator.json, for pages and code.
import { readFileSync } from "node:fs";

const operator = JSON.parse(readFileSync(new URL("../operator.json", import.meta.url), "utf8"));

/** Constants for the code: `__OPERATOR__.company` becomes the value. */
export const operatorConstants = Object.fromEntries(
  Object.entries(operator).map(([name, value]) => [`__OPERATOR__.${name}`, JSON.stringify(value)]),
);

const escapes = { "&": "&amp;", "<": "&lt;", '"': "&quot;" };

/** Replaces `{{company}}` and the other placeholders in a page. */
export const nameOperator = (page) =>
  page.replace(/\{\{(\w+)\}\}/g, (_, name) => {
    if (typeof operator[name] !== "string")
      throw new Error(`a page names {{${name}}}, which operator.json doesn't have`);
    return operator[name].replace(/[&<"]/g, (sign) => escapes[sign]);
  });
