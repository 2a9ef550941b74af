import * as store from "../src/store/offline-store";

/** The device store alone, for journeys below the app. */
Object.assign(globalThis, { store });
