import { askDevice, askDeviceRecord, shellVersion } from "../kit/native-device";
import { isRecord } from "../kit/records";

/** Whether the device lets the app use microphone and camera, and how to explain a refusal. */

/** Russian, as it follows "Доступ к". */
export type MediaKind = "микрофону" | "камере" | "камере и микрофону" | "микрофону и камере";

export const needsMicrophone = (kind: MediaKind): boolean => kind.includes("микрофон");
export const needsCamera = (kind: MediaKind): boolean => kind.includes("камер");

/** Whether all devices of this kind have access. */
const everyNeeded = (kind: MediaKind, access: Record<string, unknown>) =>
  (!needsMicrophone(kind) || access.microphone === true) && (!needsCamera(kind) || access.camera === true);
const anyRefused = (kind: MediaKind, access: Record<string, unknown>) =>
  (needsMicrophone(kind) && access.microphone === false) || (needsCamera(kind) && access.camera === false);

/** The permissions that the Android shell reports; null in a browser or an old shell. */
export const readMediaAccess = () => askDeviceRecord(window.QuilbaDevice, "mediaAccessState");

export const isGranted = (kind: MediaKind, access: Record<string, unknown> | null): boolean =>
  access !== null && everyNeeded(kind, access);

const nameOf = (failure: unknown): string =>
  isRecord(failure) && typeof failure.name === "string" ? failure.name : "";

/** Explains why a request for microphone or camera has failed. */
export function mediaPermissionMessage(kind: MediaKind = "микрофону", failure?: unknown): string {
  switch (nameOf(failure)) {
    case "NotFoundError":
    case "DevicesNotFoundError":
      return "Телефон не обнаружил нужный микрофон или камеру. Проверьте устройство; для аудиозвонка камера не требуется.";
    case "OverconstrainedError":
    case "ConstraintNotSatisfiedError":
      return "Устройство не поддерживает выбранный режим микрофона или камеры. Попробуйте аудиозвонок или проверку устройств по отдельности.";
    case "NotReadableError":
    case "AbortError":
      return "Микрофон или камера сейчас недоступны. Закройте другие приложения со звонками и проверьте системные переключатели микрофона и камеры.";
  }
  const access = readMediaAccess();
  if (isGranted(kind, access))
    return "Разрешения Android уже выданы. Приложение не получило доступ внутри встроенного браузера. Повторите проверку; если ошибка сохраняется, обновите приложение через меню ⋮.";
  if (access && anyRefused(kind, access))
    return "В Android не выдано нужное разрешение. Откройте настройки QUILBA → Разрешения → Микрофон / Камера.";
  return "Приложение не получило доступ. Если в настройках телефона разрешения уже выданы, повторите проверку после обновления приложения.";
}

const readVersion = () => String(askDevice(window.QuilbaDevice, "version") || shellVersion() || "браузер");

const flag = (value: unknown): string => (value === true ? "разрешён" : value === false ? "не разрешён" : "нет ответа");

/** One line that users can send to the support. */
export function mediaDiagnostic(failure?: unknown): string {
  const { microphone, camera, webView } = readMediaAccess() ?? {};
  const inside = typeof webView === "string" && webView ? webView : "нет ответа";
  const parts = [
    `QUILBA ${readVersion()}`,
    `микрофон: ${flag(microphone)}`,
    `камера: ${flag(camera)}`,
    `доступ внутри приложения: ${inside}`,
  ];
  const name = nameOf(failure);
  return (name ? [...parts, name] : parts).join(" · ");
}
