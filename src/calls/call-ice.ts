import { createLifetime } from "../kit/lifetime";

/** Which kinds of network address a description offers for this device. */
export interface IceCoverage {
  /** Every media section has an address. */
  usable: boolean;
  /** Every media section has an address that can be reached from outside the local network. */
  public: boolean;
}

const publicKinds = "srflx|prflx|relay";

export function callIceCoverage(sdp = ""): IceCoverage {
  const [head = "", ...parts] = sdp.split(/\r?\n(?=m=)/);
  const sections = parts
    .filter((text) => !/^m=\S+ 0(?:\s|$)/.test(text))
    .map((text) => ({ text, mid: /^a=mid:(\S+)/m.exec(text)?.[1] }));
  const mids = sections.flatMap(({ mid }) => mid ?? []);
  if (sections.length === 0 || new Set(mids).size < mids.length) return { usable: false, public: false };
  const bundles = [...head.matchAll(/^a=group:BUNDLE[ \t]+(.*)$/gm)].map(([, list = ""]) =>
    list.trim().split(/[ \t]+/),
  );

  const isCovered = (kinds: string) => {
    const candidate = new RegExp(`^a=candidate:.* typ (?:${kinds})(?:\\s|$)`, "m");
    return sections.every(({ text, mid }) => {
      if (candidate.test(text)) return true;
      // bundled sections share one connection: only the first one lists the addresses
      const leads = bundles.filter((bundle) => mid !== undefined && bundle.includes(mid)).map(([first]) => first);
      return sections.some((lead) => lead.mid !== undefined && leads.includes(lead.mid) && candidate.test(lead.text));
    });
  };
  return { usable: isCovered(`host|${publicKinds}`), public: isCovered(publicKinds) };
}

export interface IceWaitOptions {
  timeoutMs?: number;
  /** How long no new address must appear before the list counts as complete. */
  quietMs?: number;
  isCurrent?: () => boolean;
  /** Set for a restart: the description still lists the addresses of the broken connection. */
  awaitNewCandidates?: boolean;
  signal?: AbortSignal;
}

/**
 * Waits until the local description lists the addresses of this device. It is sent only once, so later addresses
 * would be lost.
 */
export async function waitForCallIce(
  pc: RTCPeerConnection,
  {
    timeoutMs = 15_000,
    quietMs = 1200,
    isCurrent = () => true,
    awaitNewCandidates = false,
    signal,
  }: IceWaitOptions = {},
): Promise<void> {
  const life = createLifetime();
  const coverage = () => callIceCoverage(pc.localDescription?.sdp);
  const waiting = new Promise<void>((resolve, reject) => {
    const fail = (text: string) => reject(new Error(text));
    let quiet: ReturnType<typeof setTimeout> | undefined;
    const endQuiet = () => {
      clearTimeout(quiet);
      quiet = undefined;
    };

    function isCancelled(): boolean {
      const isOver = signal?.aborted || !isCurrent() || pc.connectionState === "closed";
      if (isOver) fail("Звонок отменён");
      return isOver;
    }

    function checkAddresses(isFirst = false): void {
      if (isCancelled()) return;
      const now = coverage();
      if (pc.iceGatheringState === "complete") {
        if (now.usable) resolve();
        else if (!isFirst || !awaitNewCandidates) fail("Не удалось получить сетевой адрес для звонка. Проверьте сеть.");
        return;
      }
      if (!now.public || quiet) return;
      quiet = setTimeout(() => {
        quiet = undefined;
        if (!isCancelled() && coverage().public) resolve();
      }, quietMs);
    }

    const deadline = setTimeout(() => {
      if (isCancelled()) return;
      if (coverage().usable) resolve();
      else fail("Не удалось подготовить сетевое соединение. Проверьте Wi-Fi или мобильную сеть.");
    }, timeoutMs);
    life.own(() => clearTimeout(deadline));
    life.own(endQuiet);
    life.listen(pc, ["icegatheringstatechange", "connectionstatechange"], () => checkAddresses());
    life.listen(pc, "icecandidate", ({ candidate }) => {
      if (candidate) endQuiet();
      checkAddresses();
    });
    if (signal) life.listen(signal, "abort", () => checkAddresses());
    checkAddresses(true);
  });
  try {
    await waiting;
  } finally {
    life.end();
  }
}
