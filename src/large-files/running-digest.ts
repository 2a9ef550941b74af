import { createSHA256 } from "hash-wasm";

/** A SHA-256 to which bytes can be added. The platform's own function needs all of them at once. */
export interface RunningDigest {
  add: (bytes: Uint8Array) => void;
  /** The digest of all bytes so far. More may follow. */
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
