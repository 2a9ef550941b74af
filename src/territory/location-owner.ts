/**
 * The account whose choice of a location counts. The first screens may ask for a point near by before the code that reads
 * positions has begun.
 */
let getOwner: () => string | null = () => null;

export const locationOwner = (): string | null => getOwner();

export function setLocationOwner(owner: () => string | null): void {
  getOwner = owner;
}
