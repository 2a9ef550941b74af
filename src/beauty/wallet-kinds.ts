import { kopecks } from "../kit/money";

/** What a salon owes its clients: points, money that was paid before, visits. */

export const walletKinds = ["bonus", "certificate", "package"] as const;
export type WalletKind = (typeof walletKinds)[number];

export const walletNames: Record<WalletKind, string> = {
  bonus: "Бонусы",
  certificate: "Сертификат",
  package: "Абонемент",
};

/** Whole points, kopecks or visits. */
export function walletAmount(kind: WalletKind, amount: number): string {
  if (kind === "certificate") return kopecks(amount);
  return `${amount} ${kind === "bonus" ? "баллов" : "визитов"}`;
}
