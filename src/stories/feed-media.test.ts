/*
 * Checks the playback rules of a feed screen: one film at a time, none during a call, and all
 * released when the screen is left. Playing is simulated with a set of films and hand-sent events,
 * so no media is decoded.
 */
import { afterEach, expect, test, vi } from "vitest";
import { bindFeedMedia } from "./feed-media";

afterEach(() => {
  document.body.replaceChildren();
  delete window.quilbaCallInProgress;
});

/** Two films that play as soon as they are told to. */
function openScreen() {
  document.body.innerHTML = `<main><video data-feed-media src="data:video/mp4,a"></video><video data-feed-media src="data:video/mp4,b"></video></main>`;
  const root = document.querySelector("main") as HTMLElement;
  const films = [...root.querySelectorAll("video")];
  const playing = new Set<HTMLVideoElement>();
  for (const film of films) {
    Object.defineProperty(film, "paused", { get: () => !playing.has(film) });
    film.pause = () => {
      // The event is sent only if the film was playing, as in a browser. Pausing an idle film
      // stays silent.
      if (playing.delete(film)) film.dispatchEvent(new Event("pause"));
    };
    film.load = vi.fn();
  }
  const play = (index: number) => {
    const film = films[index] as HTMLVideoElement;
    // Added before the event, so that a handler that refuses the film finds it playing and can
    // take it out again.
    playing.add(film);
    film.dispatchEvent(new Event("play"));
  };
  const state = () => films.map((film) => !film.paused);
  return { root, films, play, state };
}

test("of two films only the one that was pressed last plays", () => {
  const { root, play, state } = openScreen();
  bindFeedMedia({ root });
  play(0);
  play(1);
  expect(state()).toEqual([false, true]);
});

test("a call stops the film that plays, and lets none begin", async () => {
  const { root, play, state } = openScreen();
  bindFeedMedia({ root });
  play(0);
  window.quilbaCallInProgress = () => true;
  // Setting the function above raises no event. The added element wakes the observer, which began
  // to watch at the first play.
  document.body.append(document.createElement("dialog"));
  await vi.waitFor(() => expect(state()).toEqual([false, false]));
  play(1);
  expect(state()).toEqual([false, false]);
});

test("a screen that is left gives back its films", () => {
  const { root, films, play, state } = openScreen();
  const { destroy } = bindFeedMedia({ root });
  play(1);
  destroy();
  // The second call must do nothing, which the single load of each film below confirms.
  destroy();
  expect(state()).toEqual([false, false]);
  for (const film of films) {
    expect(film.hasAttribute("src")).toBe(false);
    expect(film.load).toHaveBeenCalledTimes(1);
  }
});
