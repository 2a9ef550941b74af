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

/** The list as it is now, with what somebody has added to the shown one, and without what he has removed from it. */
export function changedList<Item>(newest: readonly Item[], shown: readonly Item[], now: readonly Item[]): Item[] {
  if (sameData(newest, shown)) return [...now];
  const isIn = (list: readonly Item[]) => (item: Item) => list.some((one) => sameData(one, item));
  const [wasThere, isThere, isStored] = [isIn(shown), isIn(now), isIn(newest)];
  return [
    ...newest.filter((item) => isThere(item) || !wasThere(item)),
    ...now.filter((item) => !wasThere(item) && !isStored(item)),
  ];
}

/**
 * The same for a form that writes whole records back: read the newest one just before each save, and give it to the function
 * that this answers with. In a list, as of ticked boxes, each entry counts by itself. `seen` is for calls that compare: the
 * newest record, but with what the form has shown in the fields that it changes.
 */
export function createChanges<Values extends object>(shown: Readonly<Values>) {
  let [typed, sent]: Partial<Values>[] = [{}, {}];
  return <Newest extends Values>(newest: Readonly<Newest>, now: Readonly<Values>) => {
    // the last save has arrived, and only its answer was lost: what stands in the form now is a change of that
    if (sameData({ ...newest, ...sent }, newest)) shown = { ...shown, ...typed };
    typed = changesOf(shown, now);
    sent = { ...typed };
    for (const name of Object.keys(typed) as (keyof Values)[]) {
      const [stored, before, after] = [newest[name], shown[name], now[name]];
      if (Array.isArray(stored) && Array.isArray(before) && Array.isArray(after))
        sent[name] = changedList(stored, before, after) as Values[typeof name];
    }
    return { next: { ...newest, ...sent }, seen: { ...newest, ...changesOf(now, shown) } };
  };
}
