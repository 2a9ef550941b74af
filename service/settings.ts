import { accessSync, constants, mkdirSync } from "node:fs";
import { resolve } from "node:path";

export interface Settings {
  /** 0 chooses a free port. */
  port: number;
  /** The folder for all data of the service. */
  data: string;
  /** The public address; "" when only this machine can reach the service. */
  site: string;
  /** The folder with the built pages and scripts. */
  files: string;
  /** The contact with which the operator signs in, who alone can read the statistics. */
  owner?: string;
  /** The TURN servers for calls, each as host:port, and the secret that they share with the service. */
  relays?: { addresses: string[]; secret: string };
  /** The key for the maps of Yandex and the address of their script. Without a key, there are none. */
  maps?: { key: string; address: string };
  /** The address of the geocoder and that of a map tile. Without them, places can't be searched. */
  places?: { geocoder: string; tiles: string };
  /** The address of the model for the text assistant, and its name if the server offers several. */
  assistant?: { address: string; model: string };
  /** The certificate of a push service on this machine, for tests. Normally pushes go only to public addresses. */
  pushCertificate?: string;
  /** Only for tests: phones with the Android shell can register, and `native-push.ts` writes their pushes to a file. */
  hasNativePush?: boolean;
}

/** Ends the start with a sentence that says what to change. */
export function refuseStart(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

function readRelays({ RELAYS, RELAY_SECRET }: NodeJS.ProcessEnv): Settings["relays"] {
  if (!RELAYS) return undefined;
  const addresses = RELAYS.split(",").map((address) => address.trim());
  const wrong = addresses.find((address) => !/^([A-Za-z0-9.-]+|\[[0-9a-fA-F:]+\]):\d{1,5}$/.test(address));
  if (wrong !== undefined) refuseStart(`RELAYS: "${wrong}" is no address. It takes host:port,host:port`);
  // each relay has two routes, and a device accepts at most 12
  if (addresses.length > 6) refuseStart("RELAYS takes six relays at most.");
  if (!RELAY_SECRET) refuseStart("RELAYS needs RELAY_SECRET, the relays' static-auth-secret.");
  return { addresses, secret: RELAY_SECRET };
}

function readOwner({ OWNER }: NodeJS.ProcessEnv): Settings["owner"] {
  const owner = OWNER?.trim().toLowerCase();
  if (owner && !/^([^\s@]+@[^\s@]+|\+\d{8,15})$/.test(owner)) {
    refuseStart(`OWNER=${OWNER} is neither an e-mail nor a phone number that begins with +.`);
  }
  return owner;
}

function readMaps({ MAP_KEY, MAP_API }: NodeJS.ProcessEnv): Settings["maps"] {
  const address = (MAP_API || "https://api-maps.yandex.ru").replace(/\/+$/, "");
  if (!/^https?:\/\/./.test(address) || !URL.canParse(address))
    refuseStart(`MAP_API=${MAP_API} must begin with http:// or https://.`);
  return MAP_KEY ? { key: MAP_KEY, address } : undefined;
}

function readPlaces({ GEOCODER, TILES }: NodeJS.ProcessEnv): Settings["places"] {
  const geocoder = (GEOCODER || "https://photon.komoot.io").replace(/\/+$/, "");
  const tiles = TILES || "https://tile.openstreetmap.org/{z}/{x}/{y}.png";
  if (!/^https?:\/\/./.test(geocoder)) refuseStart(`GEOCODER=${GEOCODER} must begin with http:// or https://.`);
  if (!/^https?:\/\/./.test(tiles) || !["{z}", "{x}", "{y}"].every((part) => tiles.includes(part)))
    refuseStart(`TILES=${TILES} must be an address with {z}, {x} and {y} in it.`);
  return { geocoder, tiles };
}

function readAssistant({ ASSISTANT, ASSISTANT_MODEL = "" }: NodeJS.ProcessEnv): Settings["assistant"] {
  if (!ASSISTANT) return undefined;
  if (!/^https?:\/\/./.test(ASSISTANT)) refuseStart(`ASSISTANT=${ASSISTANT} must begin with http:// or https://.`);
  return { address: ASSISTANT.replace(/\/+$/, ""), model: ASSISTANT_MODEL };
}

export function readSettings(env = process.env): Settings {
  const { PORT, DATA, SITE, FILES, PUSH_CERTIFICATE, NATIVE_PUSH } = env;
  const port = Number(PORT || 8080);
  if (!Number.isInteger(port) || port < 0 || port > 65535) refuseStart(`PORT=${PORT} is no port.`);
  const site = SITE || "";
  if (site && !/^https?:\/\/./.test(site)) refuseStart(`SITE=${site} must begin with http:// or https://.`);
  const data = resolve(DATA || "data");
  try {
    mkdirSync(data, { recursive: true });
    accessSync(data, constants.W_OK);
  } catch {
    refuseStart(`The service can't write to ${data}. Choose another folder: DATA=/path/to/data npm start`);
  }
  const forTests = { pushCertificate: PUSH_CERTIFICATE, hasNativePush: NATIVE_PUSH === "1" };
  const files = resolve(FILES || "dist/site");
  const outside = { maps: readMaps(env), places: readPlaces(env), assistant: readAssistant(env) };
  const given = { owner: readOwner(env), relays: readRelays(env), ...outside };
  return { port, data, site, files, ...given, ...forTests };
}
