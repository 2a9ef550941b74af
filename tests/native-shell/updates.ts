/** The installed app, and how its shell updates it. */
export interface PhoneUpdates {
  /**
   * The generation of the shell. "first" can't install anything, "path" takes the path of a package, "digest" also
   * its digest, and "staged" downloads and installs in two steps.
   */
  kind: "first" | "path" | "digest" | "staged";
  installed: { version: string; versionCode: number };
  /** The outcome of an installation. Null: Android doesn't report any. */
  answer: "install" | "refuse" | null;
  /** Whether the app updates itself. */
  isAutomatic: boolean;
  /** The calls of the page to the shell, in their order. */
  asked: unknown[][];
}

declare global {
  interface Phone {
    updates: PhoneUpdates;
  }
  interface Window {
    phone: Phone;
  }
}

export function updates(): void {
  // an update restarts the app, so the state is stored
  const kept = JSON.parse(localStorage.getItem("phone-updates") ?? "{}");
  const phone: PhoneUpdates = {
    kind: "staged",
    installed: { version: "3.0", versionCode: 300 },
    answer: "install",
    isAutomatic: true,
    asked: [],
    ...kept,
  };
  window.phone = Object.assign(window.phone ?? {}, { updates: phone });
  let completedCode: number | undefined = kept.completedCode;
  let ready: { path: string; sha256: string; build: PhoneUpdates["installed"] } | null = null;

  const tell = (phase: string) => window.dispatchEvent(new CustomEvent("quilba-update-result", { detail: { phase } }));
  const later = (work: () => unknown) => void setTimeout(work, 100);

  /** Checks a package, which in the tests is the JSON of its build. */
  async function fetchPackage(path: string, sha256: string): Promise<boolean> {
    tell("downloading");
    const bytes = await (await fetch(path, { cache: "no-store" })).arrayBuffer();
    const digest = [...new Uint8Array(await crypto.subtle.digest("SHA-256", bytes))];
    const isGood = digest.map((byte) => byte.toString(16).padStart(2, "0")).join("") === sha256;
    ready = isGood ? { path, sha256, build: JSON.parse(new TextDecoder().decode(bytes)) } : null;
    tell(isGood ? "verified" : "failed");
    return isGood;
  }

  function install(): void {
    tell("installing");
    const { answer } = phone;
    if (answer === "refuse") later(() => tell("cancelled"));
    if (answer !== "install" || !ready) return;
    phone.installed = ready.build;
    completedCode = ready.build.versionCode;
    ready = null;
    const { installed, kind } = phone;
    localStorage.setItem("phone-updates", JSON.stringify({ installed, kind, completedCode }));
    later(() => tell("updated"));
  }

  const fetchAndInstall = async (path: string, sha256: string) => (await fetchPackage(path, sha256)) && install();

  const installers: QuilbaDevice = {
    openAppUpdate(path) {
      later(async () => fetchAndInstall(path, (await (await fetch("/mobile-release.json")).json()).sha256));
    },
    installAppUpdate: (path, sha256) => later(() => fetchAndInstall(path, sha256)),
    prepareAppUpdate(path, sha256) {
      later(() => fetchPackage(path, sha256));
      return true;
    },
    installPreparedAppUpdate(path, sha256) {
      if (ready?.path !== path || ready.sha256 !== sha256) return false;
      later(install);
      return true;
    },
  };
  const known: Record<PhoneUpdates["kind"], string[]> = {
    first: [],
    path: ["openAppUpdate"],
    digest: ["installAppUpdate", "openAppUpdate"],
    staged: Object.keys(installers),
  };

  const device: QuilbaDevice = Object.assign(window.QuilbaDevice ?? {}, {
    version: () => phone.installed.version,
    versionCode: () => phone.installed.versionCode,
    appUpdateStatus: () =>
      JSON.stringify({
        installedCode: phone.installed.versionCode,
        installedVersion: phone.installed.version,
        completedCode,
        ready: ready !== null,
        path: ready?.path,
        sha256: ready?.sha256,
      }),
    acknowledgeAppUpdate(code) {
      phone.asked.push(["acknowledgeAppUpdate", code]);
      completedCode = undefined;
    },
    automaticUpdatesEnabled: () => phone.isAutomatic,
    setAutomaticUpdatesEnabled(isOn) {
      phone.isAutomatic = isOn;
      const detail = { saved: true };
      later(() => window.dispatchEvent(new CustomEvent("quilba-automatic-updates-result", { detail })));
    },
  } satisfies QuilbaDevice);
  window.QuilbaDevice = device;
  for (const [name, work] of Object.entries(installers))
    Object.defineProperty(device, name, {
      get: () => {
        if (!known[phone.kind].includes(name)) return undefined;
        return (...details: unknown[]) => {
          phone.asked.push([name, ...details]);
          return work(...details);
        };
      },
    });
}
