import { reportFault } from "../kit/faults";
import type { DeviceContactAlias } from "./device-contact-names";

/** The members whom the phone's own book knows. Only inside the Android app is there one, and code that reads it. */
export async function readPhoneNames(owner: string, isCurrent: () => boolean): Promise<readonly DeviceContactAlias[]> {
  if (!window.QuilbaPlugins?.PhoneContacts) return [];
  try {
    const { readDeviceContactNames } = await import("./device-contact-names");
    return await readDeviceContactNames({ owner, isCurrent });
  } catch (error) {
    reportFault(error);
    return [];
  }
}
