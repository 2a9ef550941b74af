/** Android's permissions for the app, and how the user answers a request. */
export interface PhonePermissions {
  microphone: boolean;
  camera: boolean;
  /** "settings": Android doesn't ask again, and the user allows it in the system settings. Null: no answer. */
  answer: "allow" | "refuse" | "settings" | null;
  /** How often the settings were opened. */
  settingsOpened: number;
}

declare global {
  interface Window {
    phone: Phone;
  }
  interface Phone {
    permissions: PhonePermissions;
  }
}

export function mediaPermissions(): void {
  const permissions: PhonePermissions = { microphone: true, camera: true, answer: "allow", settingsOpened: 0 };
  window.phone = Object.assign(window.phone ?? {}, { permissions });
  const tell = (type: string, detail: object) => window.dispatchEvent(new CustomEvent(type, { detail }));
  const state = () => ({ microphone: permissions.microphone, camera: permissions.camera });

  function ask(): void {
    const { answer } = permissions;
    if (answer === null) return;
    if (answer === "settings") {
      permissions.settingsOpened += 1;
      tell("quilba-media-result", { ...state(), settings: true, phase: "settings-opened" });
    }
    if (answer !== "refuse") Object.assign(permissions, { microphone: true, camera: true });
    setTimeout(() => tell("quilba-media-result", { ...state(), settings: answer === "settings" }), 50);
  }

  function openSettings(): void {
    permissions.settingsOpened += 1;
  }

  window.QuilbaDevice = Object.assign(window.QuilbaDevice ?? {}, {
    version: () => "3.0",
    mediaAccessState: () => JSON.stringify({ ...state(), webView: "готово" }),
    requestMediaPermissions: () => void setTimeout(ask, 50),
    openSettings,
  });
  // the shell handles links of this kind, and the page stays open
  window.navigation.addEventListener("navigate", ({ destination }) => {
    if (destination.url === "quilba://media-permissions") setTimeout(ask, 50);
    if (destination.url !== "quilba://app-settings") return;
    openSettings();
    setTimeout(tell, 50, "quilba-settings-result", { opened: true });
  });
}
