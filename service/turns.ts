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

/** A page that opens asks for several things at once. They may take so long together. */
const freeMs = 200;

interface Sender {
  /** The first one has begun. */
  begins: (() => void)[];
  restsUntil: number;
}

/**
 * Lets each sender begin one answer after the other, and rest for as long as his answers have taken. Otherwise somebody's
 * fifty searches would hold up all others until the last one is answered.
 */
export function withRests<Request extends unknown[], Answer>(
  answer: (...request: Request) => Answer | Promise<Answer>,
  senderOf: (...request: Request) => unknown,
): (...request: Request) => Promise<Answer> {
  const senders = new Map<unknown, Sender>();
  async function beginAll(sender: Sender): Promise<void> {
    for (const { begins } = sender; begins[0]; begins.shift()) {
      const restMs = sender.restsUntil - freeMs - performance.now();
      if (restMs > 0) await new Promise((done) => setTimeout(done, restMs));
      const start = performance.now();
      begins[0]();
      // comes when the answer waits for something or is ready, and before anybody else's
      await new Promise<void>((done) => process.nextTick(done));
      const end = performance.now();
      sender.restsUntil = Math.max(sender.restsUntil, start) + 2 * (end - start);
      await new Promise((done) => setImmediate(done));
    }
  }
  return async (...request) => {
    const key = senderOf(...request);
    const sender = senders.get(key) ?? { begins: [], restsUntil: 0 };
    senders.set(key, sender);
    await new Promise<void>((begin) => {
      if (sender.begins.push(begin) === 1) void beginAll(sender);
    });
    return answer(...request);
  };
}
