import { withDeadline } from "../kit/deadline";
import { reportFault } from "../kit/faults";
import type { MediaKind } from "../media/media-access";
import type { permissionHelp } from "../media/permission-help";
import type { CallJob } from "./call-job";

export interface CallPermissionHelpOptions {
  isCurrent: (job: CallJob) => boolean;
  notice: (text: string) => void;
  loadHelp?: () => Promise<{ permissionHelp: typeof permissionHelp }>;
  timeoutMs?: number;
}

/**
 * Explains why the microphone or the camera didn't open. The detailed help is loaded on demand; when loading fails,
 * one sentence replaces it.
 */
export function createCallPermissionHelp({
  isCurrent,
  notice,
  loadHelp = () => import("../media/permission-help"),
  timeoutMs = 2500,
}: CallPermissionHelpOptions) {
  return async (kind: MediaKind, failure: unknown, job: CallJob): Promise<void> => {
    if (!isCurrent(job)) return;
    try {
      const help = await withDeadline(timeoutMs, loadHelp, () => new Error("Подсказка не загрузилась"));
      if (isCurrent(job)) help.permissionHelp(kind, failure);
    } catch (error) {
      reportFault(error);
      if (isCurrent(job)) notice("Настройки телефона → Приложения → QUILBA → Разрешения → Микрофон.");
    }
  };
}
