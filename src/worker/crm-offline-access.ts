import { uuid } from "../kit/ids";
import { isRecord } from "../kit/records";
import type { OfflineStore } from "../store/offline-store";
import { offlineJsonPath } from "./offline-policy";

/** Whether the device may show the saved CRM of an organisation. One refusal closes all of its reads. */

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

function recordPath(address: string | URL): string | null {
  const { pathname, searchParams } = new URL(address, "http://device");
  const business = searchParams.get("business") ?? "";
  const isCrm = pathname.startsWith("/api/beauty-crm/") && offlineJsonPath(pathname);
  return isCrm && business.length >= 1 && business.length <= 200 ? `access/beauty-crm/${business}` : null;
}

export function createCrmOfflineAccess(store: Pick<OfflineStore, "loadSnapshot" | "updateSnapshot">) {
  /** Before the request leaves: what the device believes now. */
  async function capture(owner: string | null, address: string | URL): Promise<CrmAccessCapture | null> {
    const path = recordPath(address);
    if (!owner || path === null) return null;
    const record = readAccess((await store.loadSnapshot(owner, path))?.value);
    return { path, token: record?.token ?? null, denied: record?.denied === true };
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
      if (!owner || !captured) return;
      const allow = (stored: unknown): CrmAccessRecord | undefined =>
        (readAccess(stored)?.token ?? null) === captured.token ? { token: uuid(), denied: false } : undefined;
      await store.updateSnapshot(owner, captured.path, allow, epoch);
    },
  };
}
