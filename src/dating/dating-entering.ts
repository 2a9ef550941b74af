import { orElse, unheard } from "../kit/faults";
import { sameData } from "../kit/same-data";
import type { DatingFields } from "../model/dating-fields";
import { isRefusal } from "./dating-draft-copy";
import { showDraft } from "./dating-draft-form";
import { readDatingFields } from "./dating-draft-records";
import type { DatingOpening } from "./dating-opening";

/** The server's text, whose reading also proves the PIN. Null: the server can't be reached, and the device has a draft. */
async function readServer(opening: DatingOpening, pin: string): Promise<DatingFields | null> {
  if (opening.offlineMode) return null;
  try {
    return readDatingFields(await opening.request({ action: "open", pin }));
  } catch (error) {
    if (isRefusal(error)) throw error;
    const draft = await opening.drafts.inspect(opening.owner).catch(orElse(null));
    const isUsable = draft?.exists && !draft.protectionPending && draft.protected === opening.protectedMode;
    if (!isUsable) throw error;
    opening.goOffline();
    return null;
  }
}

/** Opens the section with this PIN, or without one, and shows the draft. A lock that comes meanwhile ends that. */
export async function enter(opening: DatingOpening, pin: string): Promise<void> {
  const { copy } = opening;
  const view = opening.takeView();
  const isStale = () => !view.isCurrent() || (opening.protectedMode && document.hidden);
  await copy.settle();
  const server = await readServer(opening, pin);
  if (isStale()) return;

  const before = opening.localRecord;
  const local = await copy.open(pin, server);
  if (isStale()) return;

  // what was typed before a lock is on the device, unless that had failed
  const typed = opening.draft && !sameData(opening.draft, before?.value) ? opening.draft : null;
  // another device has saved a newer text since this one was sent
  const isOld = server !== null && opening.localRecord?.confirmed === true;
  const text = typed ?? (isOld ? server : local) ?? opening.draft ?? server;
  if (!text) throw new Error("На устройстве ещё нет сохранённого черновика");
  const fields = copy.overServer(text, server);
  // another window has written since: both texts stay until somebody presses a button
  const isOverwriting = typed && before && before.token !== opening.localRecord?.token && !sameData(typed, local);
  if (isOverwriting) opening.localError ||= "Черновик изменён в другом окне";
  opening.pin = pin;
  opening.recoveryActive = false;
  opening.draft = null;
  showDraft(opening, fields, server !== null && !sameData(fields, server));

  if (opening.localError) return;
  // the status line of the form shows a failure
  await copy.persist(fields).then(() => server && copy.confirm(server), unheard);
}
