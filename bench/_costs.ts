// Counts what browsers cost while they are open: bytes on the network and on the disk, and the time of the processor.
import { readdirSync, readFileSync } from "node:fs";
import { type AddressInfo, connect, createServer } from "node:net";
import { setTimeout } from "node:timers/promises";

/** After its start, the browser is still busy tidying up its files. */
const restMs = 45_000;

export interface Cost {
  network: number;
  written: number;
  cpu: number;
}

const readText = (path: string): string => {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return ""; // the process has ended
  }
};

/** What all processes of this browser have written and computed since their start. */
function readProcesses(profile: string): Pick<Cost, "written" | "cpu"> {
  const ids = readdirSync("/proc").filter((name) => /^\d+$/.test(name));
  const stats = new Map(ids.map((id) => [id, readText(`/proc/${id}/stat`).split(") ").at(-1)?.split(" ") ?? []]));
  const isRoot = (id: string) => {
    const command = readText(`/proc/${id}/cmdline`);
    return command.includes(`--user-data-dir=${profile}\0`) && !command.includes("--type=");
  };
  const own = new Set(ids.filter(isRoot));
  // a child process may have a lower number than its parent, so the search repeats until it finds no more
  for (let size = 0; size < own.size; ) {
    size = own.size;
    for (const [id, [, parent]] of stats) if (parent && own.has(parent)) own.add(id);
  }
  let [written, ticks] = [0, 0];
  for (const id of own) {
    written += Number(/^write_bytes: (\d+)/m.exec(readText(`/proc/${id}/io`))?.[1] ?? 0);
    ticks += Number(stats.get(id)?.[11] ?? 0) + Number(stats.get(id)?.[12] ?? 0);
  }
  return { written, cpu: ticks / 100 };
}

/** What requests with the same method and path have cost, both ways. */
export interface Traffic {
  requests: number;
  bytes: number;
}

/** A connection to the service that counts every byte in both directions. */
export async function openCounter(port: number) {
  let traffic = new Map<string, Traffic>();
  const counter = {
    bytes: 0,
    address: "",
    close: () => server.close(),
    /** The traffic since the last call. */
    takeTraffic() {
      const taken = traffic;
      traffic = new Map();
      return taken;
    },
  };
  const server = createServer((browser) => {
    const service = connect(port, "127.0.0.1");
    let path = "";
    for (const [from, to] of [
      [browser, service],
      [service, browser],
    ] as const) {
      from.on("data", (chunk: Buffer) => {
        counter.bytes += chunk.length;
        // a browser sends the next request of a connection after the answer to the last one
        const begun = from === browser && /^[A-Z]+ [^ ?]+(?=\S* HTTP)/.exec(chunk.toString("latin1"))?.[0];
        if (begun) path = begun;
        const { requests, bytes } = traffic.get(path) ?? { requests: 0, bytes: 0 };
        traffic.set(path, { requests: requests + (begun ? 1 : 0), bytes: bytes + chunk.length });
      });
      from.on("error", () => to.destroy());
      from.pipe(to);
    }
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  counter.address = `http://app.localhost:${(server.address() as AddressInfo).port}`;
  return counter;
}

export interface Watched {
  profile: string;
  counter: { bytes: number };
}

/** Returns what each costs in a minute. Measures everything at the same time, because machine and browser vary. */
export async function watch(all: readonly Watched[], seconds: number): Promise<Cost[]> {
  await setTimeout(restMs);
  const read = () => all.map(({ profile, counter }) => ({ network: counter.bytes, ...readProcesses(profile) }));
  const before = read();
  await setTimeout(seconds * 1000);
  const cost = (after: Cost, start = after): Cost => ({
    network: ((after.network - start.network) * 60) / seconds,
    written: ((after.written - start.written) * 60) / seconds,
    cpu: ((after.cpu - start.cpu) * 60) / seconds,
  });
  return read().map((after, index) => cost(after, before[index]));
}

export const kilobytes = (bytes: number) => Number((bytes / 1000).toFixed(1));
