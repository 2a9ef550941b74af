/** Amounts in stock are stored in whole thousandths of a unit: 1500 for 1.5 litres. People read and type units. */

/** "1,5 мл" */
export const amount = (thousandths: number, unit: string): string =>
  `${inUnits(thousandths).replace(".", ",")} ${unit}`.trim();

/** For a field: "1.5", "-0.25". */
export const inUnits = (thousandths: number): string => String(thousandths / 1000);

/** Null for zero, for more than a million units, and for more than three decimal places. */
export function toThousandths(units: number): number | null {
  const thousandths = Math.round(units * 1000);
  const isWhole = Math.abs(units * 1000 - thousandths) <= 0.000001;
  return units > 0 && units <= 1_000_000 && isWhole ? thousandths : null;
}
