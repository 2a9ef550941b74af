// Who runs this installation: operator.json, for the pages and for the code.
import { readFileSync } from "node:fs";

const operator = JSON.parse(readFileSync(new URL("../operator.json", import.meta.url), "utf8"));

/** In the code, `__OPERATOR__.company` is the value. */
export const operatorConstants = Object.fromEntries(
  Object.entries(operator).map(([name, value]) => [`__OPERATOR__.${name}`, JSON.stringify(value)]),
);

const escapes = { "&": "&amp;", "<": "&lt;", '"': "&quot;" };

/** In a page, `{{company}}` is. */
export const nameOperator = (page) =>
  page.replace(/\{\{(\w+)\}\}/g, (_, name) => {
    if (typeof operator[name] !== "string")
      throw new Error(`a page names {{${name}}}, which operator.json doesn't have`);
    return operator[name].replace(/[&<"]/g, (sign) => escapes[sign]);
  });
