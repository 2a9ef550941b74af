import { withDeadline } from "../kit/deadline";
import { orElse, unheard } from "../kit/faults";
import * as offlineStore from "../store/offline-store";
import type { PhonebookMatch } from "./phonebook-batches";
import {
  loadMembers,
  openPhonebookDevice,
  type PhonebookMemberCache,
  type PhonebookStore,
  saveMembers,
} from "./phonebook-device";

/** The account for which the device has stored these matches. */
export interface CachedMatches {
  owner: string;
  cached: true;
}

export interface PhonebookMatchOptions {
  contacts: readonly { key: string; phones: readonly string[] }[];
  /** Asks the server. `emit` takes the result of each answer, and returns false to end the search. */
  match: (emit: (matches: PhonebookMatch[]) => boolean) => Promise<PhonebookMatch[]>;
  /** `known` is set when the matches come from the device. Returning false ends the search. */
  onBatch?: (matches: PhonebookMatch[], known?: CachedMatches) => unknown;
  isCurrent?: () => boolean;
  /**
   * The search wasn't started by a press, so a result from the last minutes is good enough if all numbers are the
   * same.
   */
  mayKeep?: boolean;
  loadStore?: () => Promise<PhonebookStore>;
  clock?: () => number;
}

const keptMs = 600_000;
const previewMs = 1_200;

/**
 * A signature of the entry's numbers that doesn't depend on their spelling. Empty when none of them could belong to
 * a member.
 */
export function phonebookMemberSignature({ phones }: { phones: readonly string[] }): string {
  const numbers = phones.map((phone) => phone.replace(/\D/g, "")).filter((digits) => /^\d{7,15}$/.test(digits));
  return [...new Set(numbers)].sort().join("|");
}

/** Waits a moment for the device; null when it has nothing or takes longer. */
async function soon<Result>(work: Promise<Result>): Promise<Result | null> {
  const late = () => new Error("too late");
  return withDeadline(previewMs, () => work, late).catch(orElse(null));
}

/** Finds the members among the entries. Those found by the last search are shown at once. */
export async function matchPhonebookWithCache({
  contacts,
  match,
  onBatch,
  isCurrent = () => true,
  mayKeep = false,
  loadStore = async () => offlineStore,
  clock = Date.now,
}: PhonebookMatchOptions): Promise<PhonebookMatch[]> {
  const started = clock();
  const signed = contacts.map((contact) => [contact.key, phonebookMemberSignature(contact)] as const);
  const answered = new Set<string>();
  let isCancelled = false;
  let isOver = false;

  function emit(matches: PhonebookMatch[], known?: CachedMatches): boolean {
    if (isCancelled || !isCurrent()) return false;
    isCancelled = onBatch?.(matches, known) === false;
    return !isCancelled;
  }

  const opening = openPhonebookDevice(loadStore).catch(orElse(null));
  async function readKnown(): Promise<{ owner: string; cache: PhonebookMemberCache } | null> {
    const device = await opening;
    const cache = device && (await loadMembers(device));
    return cache && isCurrent() && (await device.isCurrent()) ? { owner: device.identity.owner, cache } : null;
  }
  const reading = readKnown().catch(orElse(null));

  /** Returns the stored result if it is recent and covers every number. */
  async function readKept(): Promise<PhonebookMatch[] | null> {
    const known = await soon(reading);
    const age = started - (known?.cache.updated ?? -Infinity);
    if (!known || age < 0 || age >= keptMs) return null;
    const members = new Map(known.cache.items.map(({ phones, member }) => [phones, member]));
    if (!signed.every(([, phones]) => phones === "" || members.has(phones))) return null;
    const matches = signed.map(([key, phones]): PhonebookMatch => [key, members.get(phones) ?? null]);
    emit(matches, { owner: known.owner, cached: true });
    return matches;
  }

  /** Shows only stored members: others may have joined since. */
  async function preview(): Promise<void> {
    const known = await reading;
    if (!known || isOver) return;
    const members = new Map(known.cache.items.flatMap(({ phones, member }) => (member ? [[phones, member]] : [])));
    const matches = signed.flatMap(([key, phones]): PhonebookMatch[] => {
      const member = answered.has(key) ? undefined : members.get(phones);
      return member ? [[key, member]] : [];
    });
    if (matches.length > 0) emit(matches, { owner: known.owner, cached: true });
  }

  async function saveMatches(matches: readonly PhonebookMatch[]): Promise<void> {
    const device = await opening;
    if (!device || isCancelled || !isCurrent() || !(await device.isCurrent())) return;
    const signatures = new Map(signed);
    const items = matches.map(([key, member]) => ({
      phones: signatures.get(key) ?? "",
      member: member && { id: member.id },
    }));
    await saveMembers(
      device,
      started,
      items.filter(({ phones }) => phones !== ""),
    );
  }

  const kept = mayKeep && (await readKept());
  if (kept) return kept;
  const previewing = preview();
  try {
    const matches = await match((batch) => {
      for (const [key] of batch) answered.add(key);
      return emit(batch);
    });
    isOver = true;
    // the list already shows them, so nobody has to wait for this
    saveMatches(matches).catch(unheard);
    return matches;
  } catch (error) {
    // without a network, the stored members are still worth a short wait
    await soon(previewing);
    isOver = true;
    throw error;
  }
}
