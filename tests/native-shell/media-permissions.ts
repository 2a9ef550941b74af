/** What Android lets the app do, and what the person answers when it asks him. */
export interface PhonePermissions {
  microphone: boolean;
  camera: boolean;
  /** "settings": Android asks no more, the person is sent to the settings and allows it there. Null: nothing ever comes. */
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
  // links of this kind never leave the page: the shell takes them
  window.navigation.addEventListener("navigate", ({ destination }) => {
    if (destination.url === "quilba://media-permissions") setTimeout(ask, 50);
    if (destination.url !== "quilba://app-settings") return;
    openSettings();
    setTimeout(tell, 50, "quilba-settings-result", { opened: true });
  });
}
