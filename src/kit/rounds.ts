/**
 * Returns a function that never runs `run` twice at a time. A call during a run starts another one afterwards, and all
 * callers get the result of the last run. Each run gets the result of the one before.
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
      // a run that was asked for during the failed one still takes place
      if (isWanted) continue;
      // there is no `await` between the last check of `isWanted` and this line, so no call can get lost
      running = undefined;
      if (round.status === "rejected") throw round.reason;
      return round.value;
    }
  }

  return async () => {
    isWanted = true;
    // starts later, so that `running` is already set when the run itself asks for another one
    running ??= Promise.resolve().then(rounds);
    return running;
  };
}
