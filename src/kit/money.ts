// By hand: the platform's own formatter needs too long for its first word.
const inThousands = (whole: string) => whole.replace(/\B(?=(\d{3})+$)/g, "\u00A0");

/** "1 999,5 ₽" */
export function money(rubles: number): string {
  const [whole = "", part] = String(Math.round(rubles * 1000) / 1000).split(".");
  return `${inThousands(whole)}${part ? `,${part}` : ""} ₽`;
}

/** The price of something, from whole kopecks: "60 ₽". */
export const priceOf = (amount: number): string => money(amount / 100);

/** A sum in a bill or a report shows its kopecks always: "1 234,50 ₽" */
export function kopecks(amount: number): string {
  const whole = inThousands(String(Math.trunc(Math.abs(amount) / 100)));
  return `${amount < 0 ? "-" : ""}${whole},${String(Math.abs(amount) % 100).padStart(2, "0")}\u00A0₽`;
}
