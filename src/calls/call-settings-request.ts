/*
 * Reads the call configuration of one account and lets simultaneous callers share the request. The
 * returned function checks the owner first, then joins `running` or starts `readSettings`, which
 * rejects its result when the revision or the owner has changed meanwhile.
 */
import type { Api } from "../app/app";
import { withDeadline } from "../kit/deadline";
import { isRecord } from "../kit/records";
import type { CallConfig } from "../model/call-records";

export interface CallSettingsOptions {
  api: Api;
  getOwner: () => string | null;
  timeoutMs?: number;
}

/**
 * Reads the current call settings. Calls during a read for the same account share its result; a result for another
 * account is dropped.
 */
export function createCallSettingsRequest({ api, getOwner, timeoutMs = 12_000 }: CallSettingsOptions) {
  let revision = 0;
  let running: { owner: string; config: Promise<CallConfig> } | null = null;

  async function readSettings(owner: string): Promise<CallConfig> {
    const own = ++revision;
    const needCurrent = () => {
      if (own !== revision || getOwner() !== owner)
        throw new Error("Аккаунт или запрос звонка изменился. Повторите действие.");
    };
    // The caller stores `running` during this pause, so `api` isn't called before others can join
    // the read.
    await null;
    needCurrent();
    const late = () => new Error("Сервер звонков не ответил. Проверьте интернет и повторите звонок.");
    const config = await withDeadline(timeoutMs, () => api("calls/config", undefined, owner), late);
    needCurrent();
    // A reply that isn't a record counts as calls being switched off.
    return (isRecord(config) ? config : { enabled: false }) as unknown as CallConfig;
  }

  return async (owner: string | null): Promise<CallConfig> => {
    if (!owner || owner !== getOwner()) throw new Error("Аккаунт изменился. Повторите звонок.");
    if (running?.owner === owner) return running.config;
    const own = { owner, config: readSettings(owner) };
    running = own;
    try {
      return await own.config;
    } finally {
      // A read that ends late must not clear the newer one that has replaced it.
      if (running === own) running = null;
    }
  };
}
