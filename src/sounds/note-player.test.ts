/*
 * Checks that `play` reads the clock once for a whole melody. Each reading adds 0.05 here, so the
 * first note starts at 0.05 + 0.01 = 0.06 and the others exactly 0.4 and 0.8 later.
 */
import { expect, test, vi } from "vitest";
import { createNotePlayer } from "./note-player";

test("the notes of a melody keep their distances, though the clock goes on while they are made", () => {
  let now = 0;
  class Running extends OfflineAudioContext {
    override get currentTime(): number {
      now += 0.05;
      return now;
    }
  }
  const start = vi.spyOn(AudioScheduledSourceNode.prototype, "start");
  const notes = [0, 0.4, 0.8].map((offset) => [440, offset, 0.3] as const);
  createNotePlayer().play(new Running(1, 8000, 8000), notes, { voice: "message", volume: 1, isSteady: false });
  // Each note starts two oscillators at the same time; the set merges them.
  const starts = [...new Set(start.mock.calls.map(([at = 0]) => at.toFixed(2)))];
  expect(starts).toEqual(["0.06", "0.46", "0.86"]);
  start.mockRestore();
});
