/** "1 234,50 ₽". By hand: the platform's own formatter needs too long for its first word. */
export function kopecks(amount: number): string {
  const whole = String(Math.trunc(Math.abs(amount) / 100)).replace(/\B(?=(\d{3})+$)/g, "\u00A0");
  return `${amount < 0 ? "-" : ""}${whole},${String(Math.abs(amount) % 100).padStart(2, "0")}\u00A0₽`;
}
