/** A stock counts in whole thousandths of the unit: 1500 are 1.5 litres. People read and type units. */

/** "1.5", "-0.25". */
export const inUnits = (thousandths: number): string => String(thousandths / 1000);

/** Null: nothing, too much, or finer than the stock counts. */
export function toThousandths(units: number): number | null {
  const thousandths = Math.round(units * 1000);
  const isWhole = Math.abs(units * 1000 - thousandths) <= 0.000001;
  return units > 0 && units <= 1_000_000 && isWhole ? thousandths : null;
}
