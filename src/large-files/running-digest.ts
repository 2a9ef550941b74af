import { createSHA256 } from "hash-wasm";

/** A SHA-256 that grows with the bytes: the platform's own wants them all at once. */
export interface RunningDigest {
  add: (bytes: Uint8Array) => void;
  /** Of everything so far. More may follow. */
  soFar: () => string;
}

export async function createRunningDigest(): Promise<RunningDigest> {
  const hasher = (await createSHA256()).init();
  return {
    add: (bytes) => {
      hasher.update(bytes);
    },
    soFar() {
      const state = hasher.save();
      const digest = hasher.digest();
      hasher.load(state);
      return digest;
    },
  };
}
