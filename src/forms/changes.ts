import { sameData } from "../kit/same-data";

/**
 * What somebody has changed in a form: the values that differ from those that it has shown. Only these may be put over the
 * record as it is now (`{ ...newest, ...changesOf(shown, now) }`), on the server as in a restored draft: everything else
 * may have been changed elsewhere since the form was opened.
 */
export function changesOf<Values extends object>(
  shown: Readonly<Partial<Values>>,
  now: Readonly<Values>,
): Partial<Values> {
  const names = Object.keys(now) as (keyof Values)[];
  return Object.fromEntries(
    names.filter((name) => !sameData(now[name], shown[name])).map((name) => [name, now[name]]),
  ) as Partial<Values>;
}

/**
 * The same for a form that writes whole records back: read the newest one just before each save, and give it to the function
 * that this answers with. `seen` is for calls that compare: the newest record, but with what the form has shown in the fields
 * that it changes.
 */
export function createChanges<Values extends object>(shown: Readonly<Values>) {
  let sent: Partial<Values> = {};
  return <Newest extends Values>(newest: Readonly<Newest>, now: Readonly<Values>) => {
    // the last save has arrived, and only its answer was lost: what stands in the form now is a change of that
    if (sameData({ ...newest, ...sent }, newest)) shown = { ...shown, ...sent };
    sent = changesOf(shown, now);
    return { next: { ...newest, ...sent }, seen: { ...newest, ...changesOf(now, shown) } };
  };
}
