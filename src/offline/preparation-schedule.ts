import { announce } from "../kit/announce";
import { changedElements } from "../kit/changed-elements";
import { orElse, reportFault } from "../kit/faults";
import { isMediaInUse, mediaMark } from "../kit/media-in-use";
import type { PreparationProgress } from "./offline-preparation";

/** After a shorter loss of the network no new preparation is needed. */
const flickerMs = 60_000;
/** How many turns are skipped while no message was sent or received: then only the market can have changed. */
const restingTurns = 2;
const signsOfLife = ["submit", "quilba-inbox-changed"];

export interface PreparationScheduleOptions {
  workers: Pick<ServiceWorkerContainer, "controller" | "addEventListener">;
  isOffline: () => boolean;
  document?: Document;
  events?: Window;
  /** Loads the code of the preparation, which the start of the app doesn't need. */
  load?: () => Promise<Pick<typeof import("./offline-preparation"), "preparationOwner" | "prepareOfflineData">>;
  delayMs?: number;
  everyMs?: number;
  clock?: () => number;
}

/** Decides when the data for offline use are read: in a quiet moment of a page that a worker serves. */
export function schedulePreparation({
  workers,
  isOffline,
  document: page = document,
  events = window,
  load = () => import("./offline-preparation"),
  delayMs = 1000,
  everyMs = 600_000,
  clock = Date.now,
}: PreparationScheduleOptions): void {
  const { dataset } = page.documentElement;
  /** Whether a call or a recording is on, which needs the line more than the preparation does. */
  const isBusy = () => isMediaInUse(page);
  let isRunning = false;
  /** When a run last got through. */
  let preparedAt = Number.NEGATIVE_INFINITY;
  let resumeAfterMedia = false;
  /** True from the user's wish to the run that fulfils it. Without a network that starts when the network is back. */
  let isOwed = false;
  let wasBusy = isBusy();
  let start: ReturnType<typeof setTimeout> | undefined;
  let turnsToRest = restingTurns;

  const report = (detail: PreparationProgress) => announce(events, "quilba-offline-progress", detail);

  /** A hidden page prepares only when it has just begun. */
  function prepare({ initial = false } = {}): void {
    const isWrongMoment = () => isRunning || isOffline() || isBusy() || (page.hidden && !initial);
    if (isWrongMoment() || !workers.controller) return;
    dataset.offlinePreparation = "scheduled";
    clearTimeout(start);
    start = setTimeout(() => {
      if (!isWrongMoment()) void run();
    }, delayMs);
  }

  async function run(): Promise<void> {
    resumeAfterMedia = false;
    const isAsked = isOwed;
    isOwed = false;
    isRunning = true;
    dataset.offlinePreparation = "running";
    try {
      const { prepareOfflineData } = await load();
      const outcome = await prepareOfflineData({ isAsked, canContinue: () => !isBusy(), report });
      dataset.offlinePreparation = outcome === "whole" ? "ready" : "retry";
      if (outcome !== "cut short") preparedAt = clock();
    } catch (error) {
      reportFault(error);
      dataset.offlinePreparation = "retry";
      report({ error: true });
    } finally {
      isRunning = false;
    }
    if (resumeAfterMedia && !isBusy()) prepare();
  }

  function takeTurn(): void {
    const isResting = dataset.offlinePreparation === "ready" && turnsToRest > 0;
    turnsToRest = isResting ? turnsToRest - 1 : restingTurns;
    if (!isResting) prepare();
  }

  async function prepareNow(wanted: string | null): Promise<void> {
    const owner = await load()
      .then(({ preparationOwner }) => preparationOwner())
      .catch(orElse(null));
    if (!owner || owner !== wanted) return;
    const canStart = workers.controller && !isRunning && !isOffline() && !isBusy();
    isOwed = !isRunning;
    if (!canStart) report({ owner, running: isRunning, complete: false, paused: isBusy() });
    else prepare({ initial: true });
  }

  const onMediaChange = () => {
    const isNowBusy = isBusy();
    const isFreed = wasBusy && !isNowBusy;
    wasBusy = isNowBusy;
    if (!isFreed) return;
    resumeAfterMedia = true;
    prepare();
  };
  new MutationObserver((records) => {
    // a call may end a moment after its screen has closed
    if (wasBusy || changedElements(records, mediaMark).size > 0) onMediaChange();
  }).observe(page.body, {
    childList: true,
    subtree: true,
    attributeFilter: ["open", "data-recording", "aria-label"],
  });
  workers.addEventListener("controllerchange", () => prepare({ initial: true }));
  events.addEventListener("quilba-online", () => {
    // a bad line comes back every few moments, which must not start a preparation each time
    if (isOwed || dataset.offlinePreparation !== "ready" || Math.abs(clock() - preparedAt) >= flickerMs) prepare();
  });
  events.addEventListener("quilba-offline-prepare", ({ detail }) => void prepareNow(detail.owner));
  // the page becomes visible many times an hour, which alone is no reason for a preparation
  page.addEventListener("visibilitychange", () => {
    if (Math.abs(clock() - preparedAt) >= everyMs) prepare();
  });
  const endRest = () => {
    turnsToRest = 0;
  };
  for (const name of signsOfLife) events.addEventListener(name, endRest, { capture: true });
  setInterval(takeTurn, everyMs);
  prepare({ initial: true });
}
