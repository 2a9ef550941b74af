import { type AddressInfo, connect, createServer } from "node:net";
import type { Transform } from "node:stream";
import { Transform as Stream } from "node:stream";
import { setTimeout as pause } from "node:timers/promises";

/** Timers are always a little late; the bytes missed within this time are sent at once. */
const burstMs = 20;

/** Gives on what comes so much later; the next pieces wait at the same time. */
const createDelay = (ms: number): Transform =>
  new Stream({
    transform(chunk: Buffer, _encoding, done) {
      setTimeout(() => this.push(chunk), ms);
      done();
    },
    flush(done) {
      setTimeout(done, ms);
    },
  });

/**
 * A connection with this speed in Mbit/s in both directions, to the servers behind it, whose answers take `latencyMs`
 * longer.
 */
export function openLine(mbits: number, latencyMs = 0) {
  const bytesPerMs = (mbits * 1_000_000) / 8 / 1000;
  const closing: (() => void)[] = [];

  function createDirection(): () => Transform {
    let free = 0;
    return () =>
      new Stream({
        async transform(chunk: Buffer, _encoding, done) {
          free = Math.max(free, performance.now() - burstMs) + chunk.length / bytesPerMs;
          const wait = free - performance.now();
          if (wait > 1) await pause(wait);
          done(null, chunk);
        },
      });
  }
  const [up, down] = [createDirection(), createDirection()];

  return {
    async to(port: number): Promise<string> {
      const server = createServer((browser) => {
        const service = connect(port, "127.0.0.1");
        for (const [from, to, direction] of [
          [browser, service, up()],
          [service, browser, down()],
        ] as const) {
          from.on("error", () => to.destroy());
          const sent = from.pipe(direction);
          (latencyMs > 0 && to === browser ? sent.pipe(createDelay(latencyMs)) : sent).pipe(to);
        }
      });
      await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
      closing.push(() => server.close());
      return `http://app.localhost:${(server.address() as AddressInfo).port}`;
    },
    close: () => {
      for (const close of closing) close();
    },
  };
}
