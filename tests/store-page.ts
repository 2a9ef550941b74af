import * as store from "../src/store/offline-store";

/** Exposes only the device store, for journeys that test it without the app. */
Object.assign(globalThis, { store });
