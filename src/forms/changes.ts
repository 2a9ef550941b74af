import { sameData } from "../kit/same-data";

/**
 * What somebody has changed in a form: the values that differ from those that it has shown. Only these may be put over the
 * record as it is now (`{ ...newest, ...changesOf(shown, now) }`), on the server as in a restored draft: everything else
 * may have been changed elsewhere since the form was opened.
 */
export function changesOf<Values extends object>(shown: Readonly<Values>, now: Readonly<Values>): Partial<Values> {
  const names = Object.keys(now) as (keyof Values)[];
  return Object.fromEntries(
    names.filter((name) => !sameData(now[name], shown[name])).map((name) => [name, now[name]]),
  ) as Partial<Values>;
}
