/**
 * Runs `work`; after `ms` fails with the error of `late` and aborts the signal that the work has got. The work can call
 * `more` to restart the time: a download that does so with each piece only fails when nothing arrives any more.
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

/** Runs `work`; when `signal` aborts, fails at once with the error of `over` and ignores the result of the work. */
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

/**
 * The slowest line that an upload allows for, 128 kbit/s. With less time a file would start again for ever on such a
 * line.
 */
const slowestBytesPerMs = 16;

/** How long so many bytes may be on their way: `fetch` doesn't tell how many have left. */
export const sendingMs = (bytes: number): number => bytes / slowestBytesPerMs;
