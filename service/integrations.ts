/*
 * Answers with flags and map settings for the client: some flags are fixed, while calls and the
 * assistant count as available once their settings exist. Missing map settings become empty
 * strings, so each key is present.
 */
import type { Hono } from "hono";
import type { Service } from "./service";
import type { Env } from "./session";

/** Tells the client which external services are configured. */
export function routes(app: Hono<Env>, { settings }: Service): void {
  app.get("/api/integrations", (context) =>
    context.json({
      phone_login: true,
      calls: settings.relays !== undefined,
      payments: false,
      push: true,
      ai: settings.assistant !== undefined,
      e2ee: false,
      yandex_key: settings.maps?.key ?? "",
      yandex_maps: settings.maps?.address ?? "",
      geocoder: settings.places?.geocoder ?? "",
      map_tiles: settings.places?.tiles ?? "",
    }),
  );
}
