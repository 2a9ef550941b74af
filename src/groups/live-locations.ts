import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { serverNow } from "../kit/server-time";
import { isUnfinished, liveSessionsPath, readLiveSessions } from "../store/live-sessions";
import { loadSnapshot } from "../store/offline-store";

/**
 * Resumes location sharings when the app starts, and sends stops that the server has missed. The code for that is only
 * loaded when there is something to do.
 */
export function openSection(app: App) {
  const load = async () => (await onDemand(import("./live-sharing"))).liveSharingOf(app);

  async function resume(): Promise<void> {
    const owner = app.getOwner();
    if (!owner || document.hidden) return;
    const record = await loadSnapshot(owner, liveSessionsPath);
    if (readLiveSessions(record?.value).some((session) => isUnfinished(session, serverNow())))
      await (await load()).restore();
  }

  // a sharing may come from another window that is closed by now
  for (const event of ["online", "focus"]) window.addEventListener(event, () => resume().catch(unheard));
  resume().catch(unheard);
  return { actions: { shareLiveLocation: async () => (await load()).openDialog() } };
}
