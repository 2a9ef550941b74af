import { reportFault } from "../kit/faults";
import type { DeviceContactAlias } from "./device-contact-names";

/** The members that the phone's address book knows. Only the Android app has one, so only there its code is loaded. */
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
