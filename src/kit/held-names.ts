/** Holds a name, which every window of this browser can see, until the returned function is called or the page dies. */
export function holdName(name: string): () => void {
  let release = () => {};
  const released = new Promise<void>((resolve) => {
    release = resolve;
  });
  void navigator.locks.request(name, () => released);
  return release;
}

/** The names that the windows of this browser hold. */
export async function heldNames(): Promise<string[]> {
  const { held = [] } = await navigator.locks.query();
  return held.map(({ name = "" }) => name);
}
