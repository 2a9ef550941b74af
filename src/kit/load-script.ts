/** Runs the script of a library that is no module. Fails when it doesn't come, and when `stop` aborts. */
export function loadScript(address: string, stop: AbortSignal, referrerPolicy: ReferrerPolicy = ""): Promise<void> {
  const script = document.createElement("script");
  script.src = address;
  script.referrerPolicy = referrerPolicy;
  return new Promise((resolve, reject) => {
    const fail = () => {
      // the next one begins anew
      script.remove();
      reject(new Error(`${address} did not load`));
    };
    script.onload = () => resolve();
    script.onerror = fail;
    stop.addEventListener("abort", fail);
    document.head.append(script);
  });
}
