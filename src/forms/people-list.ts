import { reportFault } from "../kit/faults";
import { type PublicPerson, peopleAtOnce, readPeople } from "../model/person";

export interface PeopleListOptions {
  /** Reads /api/ plus path. */
  read: (path: string) => Promise<unknown>;
  /** The search that the list answers. */
  query?: Record<string, string>;
  /** Called with everybody who is known by then. */
  show: (people: readonly PublicPerson[]) => void;
}

/** A list of people that grows as its reader scrolls, because a community can have thousands of members. */
export function createPeopleList({ read, query = {}, show }: PeopleListOptions) {
  let people: readonly PublicPerson[] = [];
  /** The person behind whom the next request continues; undefined when there are no more. */
  let last: string | undefined;
  let isReading = false;

  const readSearch = async (fields: Record<string, string>) =>
    readPeople(await read(`people?${new URLSearchParams(fields)}`));

  function without(known: readonly PublicPerson[], found: readonly PublicPerson[]): PublicPerson[] {
    const ids = new Set(known.map(({ id }) => id));
    return found.filter(({ id }) => !ids.has(id));
  }

  function add(found: readonly PublicPerson[]): void {
    people = [...people, ...without(people, found)];
    show(people);
  }

  return {
    isWhole: () => last === undefined,

    /** Takes the first people of the server. When they are read again, those further down stay. */
    begin(first: readonly PublicPerson[]): void {
      const isLong = first.length >= peopleAtOnce;
      last = isLong ? (last ?? first.at(-1)?.id) : undefined;
      people = isLong ? [...first, ...without(first, people)] : first;
      show(people);
    },

    /** Call it when the end of the list is near. */
    async readOn(): Promise<void> {
      if (isReading || last === undefined) return;
      isReading = true;
      const after = last;
      try {
        const next = await readSearch({ ...query, after });
        last = next.length < peopleAtOnce ? undefined : next.at(-1)?.id;
        // showing them may ask for the next ones at once
        isReading = false;
        add(next);
      } catch (error) {
        reportFault(error);
        // scrolling further down tries again
        isReading = false;
      }
    },

    /** Adds the people whom the server finds by these words, unless everybody is known already. */
    async find(words: string): Promise<void> {
      if (last !== undefined) add(await readSearch({ ...query, q: words }));
    },
  };
}
