import type { App } from "../app/app";
import { unheard } from "../kit/faults";
import { onDemand } from "../kit/on-demand";
import { isUnfinished, liveSessionsPath, readLiveSessions } from "../store/live-sessions";
import { loadSnapshot } from "../store/offline-store";

/**
 * A place that was shared when the page closed is followed again, and a stop that the server doesn't know is told. Whoever
 * shares nothing never loads what that takes.
 */
export function openSection(app: App) {
  const load = async () => (await onDemand(import("./live-sharing"))).liveSharingOf(app);

  async function resume(): Promise<void> {
    const owner = app.getOwner();
    if (!owner || document.hidden) return;
    const record = await loadSnapshot(owner, liveSessionsPath);
    if (readLiveSessions(record?.value).some((session) => isUnfinished(session, Date.now())))
      await (await load()).restore();
  }

  // another window may have shared it, and be closed by now
  for (const event of ["online", "focus"]) window.addEventListener(event, () => resume().catch(unheard));
  resume().catch(unheard);
  return { actions: { shareLiveLocation: async () => (await load()).openDialog() } };
}
