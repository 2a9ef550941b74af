import type { App } from "./app";

/** Whose the change will be: asked at the press, and named with everything that is written after it. */
export function needOwner({ getOwner }: Pick<App, "getOwner">): string {
  const owner = getOwner();
  if (!owner) throw new Error("Сначала войдите в QUILBA");
  return owner;
}
