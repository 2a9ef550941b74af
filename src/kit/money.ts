// by hand, because the first use of `Intl.NumberFormat` is slow
const inThousands = (whole: string) => whole.replace(/\B(?=(\d{3})+$)/g, "\u00A0");

/** A price in rubles: "1 999,5 ₽". */
export function money(rubles: number): string {
  const [whole = "", part] = String(Math.round(rubles * 1000) / 1000).split(".");
  return `${inThousands(whole)}${part ? `,${part}` : ""} ₽`;
}

/** The same from whole kopecks. */
export const priceOf = (amount: number): string => money(amount / 100);

/** A sum for bills and reports, always with two digits for the kopecks: "1 234,50 ₽". */
export function kopecks(amount: number): string {
  const whole = inThousands(String(Math.trunc(Math.abs(amount) / 100)));
  return `${amount < 0 ? "-" : ""}${whole},${String(Math.abs(amount) % 100).padStart(2, "0")}\u00A0₽`;
}
