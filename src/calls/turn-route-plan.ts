import { isRecord } from "../kit/records";
import type { CallConfig } from "../model/call-records";

/** One transport of one relay. */
interface TurnRoute {
  url: string;
  username: string;
  credential: string;
}

const mostRoutes = 12;
const address = /^(turns?):(?:\[[\da-f:]+\]|[a-z\d.-]+):(\d{1,5})\?transport=(udp|tcp)$/i;
const noRoute = "Нет доступного маршрута TURN. Повторите звонок после восстановления сети.";

const isText = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= most;

function readAddress(value: unknown): string {
  const [, scheme, port, transport] = (isText(value, 512) && address.exec(value)) || [];
  const isSound = Number(port) >= 1 && Number(port) <= 65_535 && (scheme !== "turns" || transport === "tcp");
  if (!isSound) throw new Error("Неверный адрес TURN");
  return value as string;
}

/**
 * Reads the relays in the order of the service. One invalid entry rejects the whole list, because a partial list
 * would hide the fault.
 */
function readRoutes({ iceTransportPolicy, iceServers }: CallConfig): TurnRoute[] {
  const unsound = () => new Error("Неверная конфигурация TURN");
  if (iceTransportPolicy !== "relay" || !Array.isArray(iceServers)) throw unsound();
  const routes: TurnRoute[] = [];
  for (const server of iceServers as unknown[]) {
    if (!isRecord(server)) throw unsound();
    const { username, credential, credentialType } = server;
    const isPassword = !credentialType || credentialType === "password";
    if (!isText(username, 512) || !isText(credential, 8192) || !isPassword) throw unsound();
    const urls: unknown = typeof server.urls === "string" ? [server.urls] : server.urls;
    if (!Array.isArray(urls) || urls.length === 0) throw unsound();
    for (const value of urls) {
      const url = readAddress(value);
      if (routes.some((known) => known.url === url)) throw new Error("Повторяющийся адрес TURN");
      routes.push({ url, username, credential });
    }
  }
  if (routes.length < 1 || routes.length > mostRoutes) throw new Error("Неверное количество маршрутов TURN");
  return routes;
}

/** Chooses the relay for a call: one at a time, and never one that has already failed in this call. */
export function createTurnRoutePlan() {
  let routes: TurnRoute[] = [];
  let selected: TurnRoute | undefined;
  const failed = new Set<string>();
  const retired = new WeakSet<RTCPeerConnection>();
  /** The number of the renegotiation that last moved each connection to another relay. */
  const moved = new WeakMap<RTCPeerConnection, number>();

  function configuration(config: CallConfig): RTCConfiguration {
    routes = readRoutes(config);
    const open = routes.filter(({ url }) => !failed.has(url));
    selected = open.find(({ url }) => url === selected?.url) ?? open[0];
    if (!selected) throw new Error(noRoute);
    const { url, username, credential } = selected;
    return {
      iceTransportPolicy: "relay",
      bundlePolicy: "max-bundle",
      iceCandidatePoolSize: 0,
      iceServers: [{ urls: [url], username, credential }],
    };
  }

  return {
    configuration,

    /**
     * Moves on to the next relay after one that didn't answer. Its connection must be closed first, because two
     * relays are never used at once.
     */
    advanceAfterClosedPeer(pc: RTCPeerConnection): boolean {
      if (pc?.connectionState !== "closed") throw new Error("Сначала закройте предыдущее соединение");
      if (retired.has(pc)) return false;
      if (!selected) throw new Error(noRoute);
      retired.add(pc);
      failed.add(selected.url);
      selected = undefined;
      return true;
    },

    /**
     * For repairing a living connection: each renegotiation may move it to the next relay once. The last relay is
     * never given up.
     */
    restartConfiguration(config: CallConfig, pc: RTCPeerConnection, revision: number): RTCConfiguration {
      const isSound = pc && pc.connectionState !== "closed" && Number.isSafeInteger(revision) && revision >= 1;
      if (!isSound) throw new Error("Invalid active restart context");
      const last = moved.get(pc) ?? 0;
      if (revision < last) throw new Error("Stale active restart revision");
      const isDown = pc.connectionState === "failed" || pc.connectionState === "disconnected";
      if (isDown && pc.signalingState !== "stable") throw new Error("Active restart negotiation already pending");
      const current = configuration(config);
      if (!isDown || revision === last) return current;
      moved.set(pc, revision);
      const hasOther = routes.some(({ url }) => url !== selected?.url && !failed.has(url));
      if (!selected || !hasOther) return current;
      failed.add(selected.url);
      return configuration(config);
    },

    diagnostics: () => ({
      routes: routes.length,
      failed: failed.size,
      selected: selected !== undefined,
      parallelUrls: selected ? 1 : 0,
    }),
  };
}

export type TurnRoutePlan = ReturnType<typeof createTurnRoutePlan>;
