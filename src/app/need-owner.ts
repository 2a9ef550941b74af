import type { App } from "./app";

/**
 * The account that a change is made for. Ask at the press and pass the answer to every request: the account may change
 * before the last of them.
 */
export function needOwner({ getOwner }: Pick<App, "getOwner">): string {
  const owner = getOwner();
  if (!owner) throw new Error("Сначала войдите в QUILBA");
  return owner;
}
