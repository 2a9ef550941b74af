/** The `tel:` address for a number; null when it can't be dialled. */
export function simPhoneUri(value: unknown): string | null {
  if (typeof value !== "string" || value.length > 80 || !/^[\d+\s().-]+$/.test(value)) return null;
  const number = value.replace(/[\s().-]/g, "");
  return /^\+?\d{7,15}$/.test(number) ? `tel:${number}` : null;
}

let kept: { owner: string; phones: Map<string, string> } | undefined;

/** Keeps the numbers that the page of calls has read, so that an offline call doesn't have to search for them. */
export function keepSimPhones(owner: string, people: readonly { id: string; simPhone: string | null }[]): void {
  const phones = new Map<string, string>();
  for (const { id, simPhone } of people) if (simPhone) phones.set(id, simPhone);
  kept = { owner, phones };
}

export const keptSimPhone = (owner: string, peer: string): string | undefined =>
  kept?.owner === owner ? kept.phones.get(peer) : undefined;
