import { isRecord, textOf } from "../kit/records";
import { loadAll } from "./device-record";
import * as offlineStore from "./offline-store";

/** Whether somebody has written anything: what a form has by itself, as its id, is no text of his. */
const hasText = (value: unknown): boolean =>
  typeof value === "object" && value !== null
    ? Object.entries(value).some(([name, part]) => !/id$|^(revision|token|kind)$/i.test(name) && hasText(part))
    : textOf(value).trim() !== "";

/** Null for what stands in a message field, which the server has too, and for a publication that waits in its queue. */
function readForm(record: unknown): unknown {
  try {
    const form: unknown = JSON.parse(textOf(isRecord(record) && record.body));
    return isRecord(form) && !(form.pending && form.actions) ? form : null;
  } catch {
    return null;
  }
}

/** What stands in the forms of an account and has no store of its own: it is on this device only. */
export const createUnfinishedForms = (
  store: Pick<offlineStore.OfflineStore, "listSnapshots" | "loadSnapshot"> = offlineStore,
) => ({
  async count(owner: string): Promise<number> {
    const load = async (...families: string[]) => {
      const isCurrent = (path: string) => !path.includes("versions");
      return (await Promise.all(families.map((family) => loadAll(store, owner, `draft/${family}`, isCurrent)))).flat();
    };
    const forms = (await load("chat/", "group/")).map(readForm);
    const texts = await load("group/channel-comment:", "status-reply/", "suggestion");
    return [...forms, ...texts].filter(hasText).length;
  },
});
