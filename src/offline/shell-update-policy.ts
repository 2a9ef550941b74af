/*
 * Ties two watchers to a service worker registration: one may activate a new worker while nothing
 * controls the page, the other offers a release once a worker does. Both belong to one lifetime,
 * so closing the policy closes them together.
 */
import { createLifetime, endWithPage } from "../kit/lifetime";
import { shellActivationIdle, watchShellActivation } from "../worker/shell-activation";
import { watchWebReleaseNotice } from "./web-release-notice";

export interface UpdatePolicyOptions {
  document?: Document;
  events?: Window;
  navigator?: { serviceWorker: ServiceWorkerContainer };
  watchNotice?: typeof watchWebReleaseNotice;
  watchActivation?: typeof watchShellActivation;
  isIdle?: () => boolean;
}

export interface UpdatePolicy {
  close(): void;
}

/**
 * A repeated call for the same registration gets the running policy instead of a second set of
 * listeners. Closing removes the entry, so a later call starts anew.
 */
const policies = new WeakMap<ServiceWorkerRegistration, UpdatePolicy>();

/** The first release takes over by itself; every later one is offered, and waits until the user wants it. */
export function watchShellUpdates(
  registration: ServiceWorkerRegistration,
  {
    document: page = document,
    events = window,
    navigator: { serviceWorker } = navigator,
    watchNotice = watchWebReleaseNotice,
    watchActivation = watchShellActivation,
    isIdle = () => shellActivationIdle({ document: page, events }),
  }: UpdatePolicyOptions = {},
): UpdatePolicy {
  const known = policies.get(registration);
  if (known) return known;

  const life = createLifetime();
  const policy = { close: life.end };
  policies.set(registration, policy);
  life.own(() => policies.delete(registration));

  // The controller is read at every check, not once: as soon as a worker controls the page, the
  // condition fails and the choice is left to the notice.
  const watcher = watchActivation(registration, { events, isIdle: () => !serviceWorker.controller && isIdle() });
  life.own(watcher.close);
  // the notice exists only once a worker controls the page
  const offer = () => {
    const notice = watchNotice(registration, { document: page, events, navigator: { serviceWorker }, isIdle });
    if (notice) life.own(notice.close);
  };
  life.listen(serviceWorker, "controllerchange", offer);
  endWithPage(life, events);
  // A page that is controlled from the start may get no controllerchange, so the notice is also
  // tried at once.
  offer();
  return policy;
}
