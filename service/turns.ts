/**
 * Lets each round of the event loop begin only one answer. Node accepts one new connection in a round, and under load a
 * round would answer hundreds of requests: whoever connects then would wait for minutes while the others are served.
 * Requests for which `isOver` holds when their turn comes get no answer.
 */
export function inTurns<Request extends unknown[], Answer>(
  answer: (...request: Request) => Answer | Promise<Answer>,
  isOver: (...request: Request) => boolean = () => false,
): (...request: Request) => Promise<Answer> {
  const waiting: { request: Request; begin: () => void }[] = [];
  function beginNext(): void {
    let next = waiting.shift();
    while (next && isOver(...next.request)) next = waiting.shift();
    next?.begin();
    if (waiting.length > 0) setImmediate(beginNext);
  }
  return async (...request) => {
    await new Promise<void>((begin) => {
      if (waiting.push({ request, begin }) === 1) setImmediate(beginNext);
    });
    return answer(...request);
  };
}
