import { createQuilbaSounds, type SoundEngine } from "./notification-sounds";

/** The one engine for the whole device, with the tones of outgoing calls. It doesn't depend on the account. */
export function installQuilbaSounds(events: Window = window): SoundEngine {
  events.quilbaSounds ??= createQuilbaSounds({ events, document: events.document });
  return events.quilbaSounds;
}
