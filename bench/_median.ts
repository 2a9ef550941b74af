/**
 * Sorts a copy; four values give the third, none gives NaN.
 */
export const median = (values: number[]): number => [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;
