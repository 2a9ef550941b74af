/** The address that opens the phone's dialler with this number; null when nobody could dial it. */
export function simPhoneUri(value: unknown): string | null {
  if (typeof value !== "string" || value.length > 80 || !/^[\d+\s().-]+$/.test(value)) return null;
  const number = value.replace(/[\s().-]/g, "");
  return /^\+?\d{7,15}$/.test(number) ? `tel:${number}` : null;
}

let kept: { owner: string; phones: Map<string, string> } | undefined;

/** The page of calls has them at hand: nobody who is offline has to wait while the device looks them up. */
export function keepSimPhones(owner: string, people: readonly { id: string; simPhone: string | null }[]): void {
  const phones = new Map<string, string>();
  for (const { id, simPhone } of people) if (simPhone) phones.set(id, simPhone);
  kept = { owner, phones };
}

export const keptSimPhone = (owner: string, peer: string): string | undefined =>
  kept?.owner === owner ? kept.phones.get(peer) : undefined;
