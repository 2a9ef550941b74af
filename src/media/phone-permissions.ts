import { withDeadline } from "../kit/deadline";
import { createLifetime } from "../kit/lifetime";
import { shellVersion } from "../kit/native-device";
import { isRecord } from "../kit/records";

/** Asks the phone for permissions, through the shell's bridge or through a link that the shell handles. */

export const isNativeApp = (): boolean =>
  window.QuilbaPlugins !== undefined || window.QuilbaDevice !== undefined || shellVersion() !== undefined;

/** Whether the shell handles such a link, as it does since version 1.18. */
export const canAskPhone = (): boolean =>
  window.QuilbaDevice?.requestMediaPermissions !== undefined ||
  Number(/^1\.(\d+)$/.exec(shellVersion() ?? "")?.[1]) >= 18;

interface Question {
  ask: () => void;
  /** The name of the event with the answer. */
  answer: "quilba-media-result" | "quilba-settings-result";
  /** Whether this event is the final answer. */
  isFinal?: (detail: Record<string, unknown>) => boolean;
  timeoutMs: number;
  late: string;
}

async function askShell({ ask, answer, isFinal, timeoutMs, late }: Question): Promise<Record<string, unknown>> {
  const life = createLifetime();
  const answered = new Promise<Record<string, unknown>>((resolve) => {
    life.listen(window, answer, ({ detail }) => {
      const given = isRecord(detail) ? detail : {};
      if (isFinal?.(given) ?? true) resolve(given);
    });
  });
  async function wait() {
    ask();
    return answered;
  }
  try {
    return await withDeadline(timeoutMs, wait, () => new Error(late));
  } finally {
    life.end();
  }
}

/**
 * Opens Android's permission dialog and returns what is allowed afterwards. `settings` means that the user was sent
 * to the system settings.
 */
export async function askPhoneForMedia(): Promise<Record<string, unknown>> {
  let isInSettings = false;
  return askShell({
    ask() {
      if (window.QuilbaDevice?.requestMediaPermissions) window.QuilbaDevice.requestMediaPermissions();
      else location.href = "quilba://media-permissions";
    },
    answer: "quilba-media-result",
    isFinal({ phase, settings, microphone, camera }) {
      // the settings are open, and the next report says what the user has allowed there
      const isGranted = microphone === true && camera === true;
      const hasJustOpened = phase === "settings-opened" || (!isInSettings && settings === true && !isGranted);
      isInSettings ||= hasJustOpened;
      return !hasJustOpened;
    },
    timeoutMs: 60_000,
    late: "Телефон не подтвердил запрос разрешений",
  });
}

async function openByLink(): Promise<void> {
  const { opened } = await askShell({
    ask() {
      location.href = "quilba://app-settings";
    },
    answer: "quilba-settings-result",
    timeoutMs: 2500,
    late: "Нет ответа Android",
  });
  if (opened !== true) throw new Error("Android не открыл настройки");
}

/** Opens the app's permissions in the Android settings, and answers how. In a browser it opens nothing. */
export async function openAppPermissionSettings(): Promise<"browser" | "native-link" | "plugin" | "legacy"> {
  if (!isNativeApp()) return "browser";
  if (shellVersion() !== undefined) {
    await openByLink();
    return "native-link";
  }
  const late = () => new Error("Нет ответа Android-модуля");
  try {
    await withDeadline(
      2000,
      async () => {
        if (!window.QuilbaPlugins?.PhoneContacts) throw late();
        await window.QuilbaPlugins.PhoneContacts.openSettings();
      },
      late,
    );
    return "plugin";
  } catch (error) {
    if (!window.QuilbaDevice?.openSettings) throw error;
    window.QuilbaDevice.openSettings();
    return "legacy";
  }
}
