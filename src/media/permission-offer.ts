import { reportFault } from "../kit/faults";

const mark = "quilba-media-onboarding";

/** Asks a new owner of the Android app for the microphone and the camera, once on each phone. */
export async function offerMediaPermissions(): Promise<void> {
  try {
    const isWanted = navigator.userAgent.includes("QUILBANative/") && localStorage.getItem(mark) === null;
    // one question at a time: the list will be drawn again
    if (!isWanted || document.querySelector("dialog[open]")) return;
    const [{ permissionHelp }, { isGranted, readMediaAccess }] = await Promise.all([
      import("./permission-help"),
      import("./media-access"),
    ]);
    localStorage.setItem(mark, "shown");
    if (!isGranted("микрофону и камере", readMediaAccess())) permissionHelp("микрофону и камере");
  } catch (error) {
    reportFault(error);
    // a device that can't remember it would be asked each time
  }
}
