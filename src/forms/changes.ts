import { isRecord } from "../kit/records";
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
 * What a form has still shown once `sent` goes out from it, for a draft that outlives its page: without the values that are
 * changed there. Until an answer comes the record may hold them or not, so the draft names them again, whatever they are then.
 */
export function stillShown<Values extends object>(
  shown: Readonly<Partial<Values>>,
  sent: Readonly<Values>,
): Partial<Values> {
  const changed = changesOf(shown, sent);
  return Object.fromEntries(Object.entries(shown).filter(([name]) => !(name in changed))) as Partial<Values>;
}

type NameOf<Item> = (item: Item) => string;

/** The items by their names. A second one of the same name is another one. */
function byName<Item>(list: readonly Item[], nameOf: NameOf<Item>): Map<string, Item> {
  const items = new Map<string, Item>();
  for (const item of list) {
    let name = nameOf(item);
    while (items.has(name)) name += " ";
    items.set(name, item);
  }
  return items;
}

/**
 * The list as it is now, with what somebody has changed in the shown one: each item counts by itself, and in a record each
 * field. `nameOf` says by what a record is known that others may have changed.
 */
export function changedList<Item>(
  newest: readonly Item[],
  shown: readonly Item[],
  now: readonly Item[],
  nameOf: NameOf<Item> = JSON.stringify,
): Item[] {
  const lists = [newest, shown, now].map((list) => byName(list, nameOf));
  const [stored, before, after] = lists as [Map<string, Item>, Map<string, Item>, Map<string, Item>];
  const [storedFirst, firstBefore, firstNow] = lists.map((items) => items.keys().next().value);
  // the first town is the main one: where only others have changed that, their order holds
  const isOrderOfOthers = firstNow === firstBefore && firstBefore !== storedFirst;
  const names = isOrderOfOthers ? [...stored.keys(), ...after.keys()] : [...after.keys(), ...stored.keys()];
  return [...new Set(names)].flatMap((name) => {
    const [item, was, is] = [stored.get(name), before.get(name), after.get(name)];
    if (sameData(was, is)) return item === undefined ? [] : [item];
    if (is === undefined) return [];
    return [isRecord(item) && isRecord(was) && isRecord(is) ? { ...item, ...changesOf(was, is) } : is];
  });
}

/**
 * The same for a form that writes whole records back: read the newest one just before each save, and give it to the function
 * that this answers with, which says what to send. Once a save is confirmed, begin anew with what the form then shows.
 *
 * Without an answer nobody knows whether the record holds what was sent, and the server may have sorted, trimmed or completed
 * it. So all that has gone out goes out again, one state of the form after the other, and the last one stands. A refusal is
 * an answer: `refused` lets go of what that save has sent.
 */
export function createChanges<Values extends object>(shown: Readonly<Values>, nameOf?: NameOf<unknown>) {
  const states = [shown];
  const overNewest = <Newest extends Values>(newest: Readonly<Newest>, now: Readonly<Values>): Newest => {
    states.push(now);
    const next: Values = { ...newest };
    for (const [index, state] of states.slice(1).entries()) {
      const before = states[index] as Readonly<Values>;
      for (const name of Object.keys(changesOf(before, state)) as (keyof Values)[]) {
        const [stored, was, is] = [next[name], before[name], state[name]];
        const isList = Array.isArray(stored) && Array.isArray(was) && Array.isArray(is);
        next[name] = isList ? (changedList(stored, was, is, nameOf) as Values[typeof name]) : is;
      }
    }
    return next as Newest;
  };
  return Object.assign(overNewest, { refused: () => void states.pop() });
}
