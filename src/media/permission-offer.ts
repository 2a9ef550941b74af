import { reportFault } from "../kit/faults";

const mark = "quilba-media-onboarding";

/** Asks new users of the Android app for microphone and camera, once on each phone. */
export async function offerMediaPermissions(): Promise<void> {
  try {
    const isWanted = navigator.userAgent.includes("QUILBANative/") && localStorage.getItem(mark) === null;
    // another dialog is open: the offer comes with the next drawing of the list
    if (!isWanted || document.querySelector("dialog[open]")) return;
    const [{ permissionHelp }, { isGranted, readMediaAccess }] = await Promise.all([
      import("./permission-help"),
      import("./media-access"),
    ]);
    localStorage.setItem(mark, "shown");
    if (!isGranted("микрофону и камере", readMediaAccess())) permissionHelp("микрофону и камере");
  } catch (error) {
    reportFault(error);
    // without storage the question would come back every time, so it isn't asked
  }
}
