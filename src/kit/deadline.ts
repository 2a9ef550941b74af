/**
 * Runs `work` with an abort signal; after `ms` aborts it and fails with what `late` gives, whatever the work does. `more`
 * begins the time anew: called with each piece that arrives, only a silent line ends the work.
 */
export async function withDeadline<Result>(
  ms: number,
  work: (signal: AbortSignal, more: () => void) => Promise<Result>,
  late: () => Error,
): Promise<Result> {
  const controller = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  let fail: (error: Error) => void = () => undefined;
  const deadline = new Promise<never>((_, reject) => {
    fail = reject;
  });
  const more = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      fail(late());
      controller.abort();
    }, ms);
  };
  more();
  try {
    return await Promise.race([work(controller.signal, more), deadline]);
  } finally {
    clearTimeout(timer);
  }
}

/** Runs `work` until `signal` aborts: then it fails with what `over` gives, whatever the work does or brings later. */
export async function untilAborted<Result>(
  signal: AbortSignal,
  work: () => Promise<Result>,
  over: () => Error,
): Promise<Result> {
  const listening = new AbortController();
  const aborted = new Promise<never>((_, reject) => {
    signal.addEventListener("abort", () => reject(over()), { signal: listening.signal });
  });
  const begun = async () => {
    await null;
    if (signal.aborted) throw over();
    return work();
  };
  try {
    const result = await Promise.race([begun(), aborted]);
    if (signal.aborted) throw over();
    return result;
  } finally {
    listening.abort();
  }
}
