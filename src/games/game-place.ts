import { isRecord, textOf } from "../kit/records";

/**
 * The place of a game in the browser's history. Back leads from it to the menu, and after a reload the game goes on from
 * what was kept there.
 */
const readPlace = (): Record<string, unknown> | null => {
  const place: unknown = history.state;
  return isRecord(place) && "game" in place ? place : null;
};

export const isPlaceOfGame = (): boolean => readPlace() !== null;

/** The id of the game that is played here; empty when it was left. */
export const gameHere = (): string => textOf(readPlace()?.game);

export function takePlace(game: string): void {
  if (isPlaceOfGame()) history.replaceState({ game }, "");
  else history.pushState({ game }, "");
}

/** After a button has led out of the game, its place stays: Back passes over it. */
export function leavePlace(): void {
  if (isPlaceOfGame()) history.replaceState({ game: "" }, "");
}

/** What the game had kept when the page was loaded again. */
export const keptState = (): unknown => readPlace()?.state;

export function keepState(state: unknown): void {
  const place = readPlace();
  if (place) history.replaceState({ ...place, state }, "");
}
