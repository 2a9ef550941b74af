/** Loads a library that is a classic script. Fails when it can't be loaded or `stop` aborts. */
export function loadScript(address: string, stop: AbortSignal, referrerPolicy: ReferrerPolicy = ""): Promise<void> {
  const script = document.createElement("script");
  script.src = address;
  script.referrerPolicy = referrerPolicy;
  return new Promise((resolve, reject) => {
    const fail = () => {
      // a failed element can't load again; the next call adds a new one
      script.remove();
      reject(new Error(`${address} did not load`));
    };
    script.onload = () => resolve();
    script.onerror = fail;
    stop.addEventListener("abort", fail);
    document.head.append(script);
  });
}
