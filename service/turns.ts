type Answer<Details extends unknown[]> = (request: Request, ...details: Details) => Response | Promise<Response>;

/**
 * Lets each round of the event loop begin only one answer. Node accepts one new connection in a round, and under load a
 * round would answer hundreds of requests: whoever connects then would wait for minutes while the others are served.
 */
export function inTurns<Details extends unknown[]>(answer: Answer<Details>): Answer<Details> {
  const waiting: (() => void)[] = [];
  function beginNext(): void {
    waiting.shift()?.();
    if (waiting.length > 0) setImmediate(beginNext);
  }
  return async (...request) => {
    await new Promise<void>((begin) => {
      if (waiting.push(begin) === 1) setImmediate(beginNext);
    });
    return answer(...request);
  };
}
