import { uuid } from "../kit/ids";
import { isRecord, recordsOf } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { offlineJsonPath } from "./offline-policy";

/**
 * Whether the device may show the saved CRM of an organisation. One refusal of the server closes all of its reads. So
 * does a list of the user's organisations in which they no longer lead it: the device reads that list even if nobody
 * opens the CRM.
 */

interface CrmAccessRecord {
  /** New with every decision: a slow read never replaces a decision that came after its start. */
  token: string;
  denied: boolean;
}

export interface CrmAccessCapture {
  path: string;
  token: string | null;
  denied: boolean;
}

function readAccess(value: unknown): CrmAccessRecord | null {
  if (!isRecord(value) || typeof value.token !== "string") return null;
  return { token: value.token, denied: value.denied === true };
}

const folder = "access/beauty-crm/";

function recordPath(address: string | URL): string | null {
  const { pathname, searchParams } = new URL(address, "http://device");
  const business = searchParams.get("business") ?? "";
  const isCrm = pathname.startsWith("/api/beauty-crm/") && offlineJsonPath(pathname);
  return isCrm && business.length >= 1 && business.length <= 200 ? `${folder}${business}` : null;
}

type CrmAccessStore = Pick<OfflineStore, "loadSnapshot" | "updateSnapshot" | "listSnapshots">;

export function createCrmOfflineAccess(store: CrmAccessStore) {
  async function captureAt(owner: string, path: string): Promise<CrmAccessCapture> {
    const record = readAccess((await store.loadSnapshot(owner, path))?.value);
    return { path, token: record?.token ?? null, denied: record?.denied === true };
  }

  /** What the device believes before the request leaves. */
  async function capture(owner: string | null, address: string | URL): Promise<CrmAccessCapture | null> {
    const path = recordPath(address);
    return owner && path !== null ? captureAt(owner, path) : null;
  }

  /** Stores the decision, unless a newer one was stored since the capture. */
  async function decide(owner: string, { path, token }: CrmAccessCapture, denied: boolean, epoch: number) {
    const next = (stored: unknown): CrmAccessRecord | undefined =>
      (readAccess(stored)?.token ?? null) === token ? { token: uuid(), denied } : undefined;
    await store.updateSnapshot(owner, path, next, epoch);
  }

  return {
    capture,

    async denied(owner: string | null, address: string | URL): Promise<boolean> {
      return (await capture(owner, address))?.denied === true;
    },

    async reject(owner: string | null, address: string | URL, epoch: number): Promise<void> {
      const path = recordPath(address);
      if (!owner || path === null) return;
      const record: CrmAccessRecord = { token: uuid(), denied: true };
      const stored = readAccess(await store.updateSnapshot(owner, path, () => record, epoch));
      if (stored?.token !== record.token) throw new Error("Не удалось закрыть локальный доступ CRM");
    },

    async confirm(owner: string | null, captured: CrmAccessCapture | null, epoch: number): Promise<void> {
      if (owner && captured) await decide(owner, captured, false, epoch);
    },

    /** The organisations whose CRM the device shows, before the list of the user's organisations is read. */
    async captureOpen(owner: string | null, { pathname }: URL): Promise<CrmAccessCapture[]> {
      if (!owner || pathname !== "/api/beauty-business/list") return [];
      const paths = await store.listSnapshots(owner, folder);
      const records = await Promise.all(paths.map((path) => captureAt(owner, path)));
      return records.filter(({ denied }) => !denied);
    },

    /** Closes those of them that the user doesn't lead according to the list. */
    async closeOthers(owner: string | null, open: CrmAccessCapture[], list: unknown, epoch: number): Promise<void> {
      const led = recordsOf(list).filter(({ role }) => role === "owner" || role === "manager");
      const paths = new Set(led.map(({ id }) => `${folder}${id}`));
      for (const captured of open) if (owner && !paths.has(captured.path)) await decide(owner, captured, true, epoch);
    },
  };
}
