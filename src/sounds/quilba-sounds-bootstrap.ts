import { createQuilbaSounds, type SoundEngine } from "./notification-sounds";

/** The one engine of the whole device: the tones of outgoing calls, whoever is signed in. */
export function installQuilbaSounds(events: Window = window): SoundEngine {
  events.quilbaSounds ??= createQuilbaSounds({ events, document: events.document });
  return events.quilbaSounds;
}
