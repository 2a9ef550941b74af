/**
 * Keeps uploads in memory and answers the staging requests through `fetcher`, which stands in for
 * the network call. Each call is noted in `calls`, then uses up the first planned trouble for its
 * path. "lost" strikes after `answer` has changed `stages`, the other failures before it, so tests
 * can tell a request that never arrived from a reply that never came back.
 */
const kibibyte = 1024;

/** How a call goes wrong. A function is run when the server has got the call, which waits for it. */
type Trouble = "silence" | "lost" | "down" | { status: number; code?: string } | (() => Promise<unknown>);

interface Stage {
  id: string;
  size: number;
  sha256: string;
  state: string;
  offset: number;
  pieces: Blob[];
}

/**
 * A server for tests that takes large files as the real one does, and fails on demand. The app never loads this file.
 */
export function createStagingServer() {
  const stages = new Map<string, Stage>();
  const troubles: { path: string; trouble: Trouble }[] = [];
  const server = {
    stages,
    chunkBytes: 256 * kibibyte,
    /** The calls as "path offset+bytes", in their order. */
    calls: [] as string[],
    // Troubles for one path strike in the order given, one per call. The path includes the method:
    // creating an upload is "POST " with the space at its end.
    next: (path: string, ...more: Trouble[]) => void troubles.push(...more.map((trouble) => ({ path, trouble }))),
    async fetcher(address: string, { method = "GET", body, headers, signal }: RequestInit = {}): Promise<Response> {
      const url = new URL(address, "http://server");
      const path = `${method} ${url.pathname.slice("/api/upload-staging".length)}`;
      const start = new Headers(headers).get("x-quilba-upload-offset");
      server.calls.push(body instanceof Blob ? `${path} ${start}+${body.size}` : path);
      const index = troubles.findIndex((one) => one.path === path);
      const trouble = index < 0 ? null : troubles.splice(index, 1)[0]?.trouble;
      if (trouble === "down") throw new TypeError("Failed to fetch");
      // Settles only when the caller's signal aborts, as a deadline does.
      if (trouble === "silence")
        return new Promise((_, reject) => signal?.addEventListener("abort", () => reject(signal.reason)));
      if (typeof trouble === "object" && trouble)
        return Response.json({ error: "Отказ", code: trouble.code, fileId: [...stages.values()][0]?.id }, trouble);
      if (typeof trouble === "function") await trouble();
      const reply = Response.json(answer(path, url.searchParams.get("id"), body, Number(start)));
      if (trouble === "lost") throw new TypeError("Failed to fetch");
      return reply;
    },
  };

  function answer(path: string, stageId: string | null, body: unknown, start: number): unknown {
    if (path === "GET ") return { limits: { chunkBytes: server.chunkBytes, maxFileBytes: 512 * kibibyte ** 2 } };
    const { requestId = "", size, sha256 = "" } = typeof body === "string" ? JSON.parse(body) : {};
    // Creating again with a known request id makes no second stage; the reply shows the offset
    // reached so far.
    if (path === "POST " && !stages.has(requestId)) {
      const id = crypto.randomUUID();
      stages.set(requestId, { id, size, sha256, state: "uploading", offset: 0, pieces: [] });
    }
    const stage = stages.get(requestId) ?? [...stages.values()].find((one) => one.id === stageId);
    if (!stage) throw new Error("no such upload");
    const { id, sha256: digest } = stage;
    if (path === "POST /cancel") return { id, state: "cancelled" };
    if (path === "POST /discard") return { id, state: "removed" };
    if (path === "POST /publish") return { id, bytes: stage.size, sha256: digest, stagingOnly: false };
    // A piece that starts elsewhere is ignored. With 262144 bytes stored, a repeated piece from 0
    // changes nothing and the reply still says 262144.
    if (body instanceof Blob && start === stage.offset) {
      stage.pieces.push(body);
      stage.offset += body.size;
    }
    // JSON leaves out undefined values, so the reply has no `pieces`.
    return { ...stage, pieces: undefined };
  }
  return server;
}
