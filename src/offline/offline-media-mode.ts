import * as offlineStore from "../store/offline-store";

/** How many bytes the app may take on the device before attachments are no longer kept by themselves. */
export const mediaLimits = { standard: 128 * 1_048_576 };

export type MediaMode = keyof typeof mediaLimits;

export interface MediaModeOf {
  owner: string | null;
  epoch: number;
  mode: MediaMode;
}

/** The choice of the account whose data the device holds. */
export async function offlineMediaMode(
  store: Pick<typeof offlineStore, "offlineIdentity"> = offlineStore,
): Promise<MediaModeOf> {
  return { ...(await store.offlineIdentity()), mode: "standard" };
}
