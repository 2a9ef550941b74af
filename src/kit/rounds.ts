/**
 * One run at a time, and no wish is lost: a call during a run asks for one more after it. All of them get what the last
 * run gives. A run is handed what the one before it gave, to add to it.
 */
export function createRounds<Result>(run: (before?: Result) => Promise<Result>): () => Promise<Result> {
  let running: Promise<Result> | undefined;
  let isWanted = false;

  async function rounds(): Promise<Result> {
    let before: Result | undefined;
    for (;;) {
      isWanted = false;
      const [round] = await Promise.allSettled([run(before)]);
      if (round.status === "fulfilled") before = round.value;
      // whoever wished for more during a failure still gets his run
      if (isWanted) continue;
      // nothing waits between the last look for a wish and this line, so none can fall between two runs
      running = undefined;
      if (round.status === "rejected") throw round.reason;
      return round.value;
    }
  }

  return async () => {
    isWanted = true;
    // a run that calls for another one right at its beginning finds itself running
    running ??= Promise.resolve().then(rounds);
    return running;
  };
}
