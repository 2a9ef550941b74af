/** "1 999,5 ₽" */
export function money(rubles: number): string {
  const [whole = "", part] = String(Math.round(rubles * 1000) / 1000).split(".");
  return `${whole.replace(/\B(?=(\d{3})+$)/g, "\u00A0")}${part ? `,${part}` : ""} ₽`;
}
