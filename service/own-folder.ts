import { fileURLToPath } from "node:url";

/** A folder that comes with the service. Only from here it has the same way in the source and in the one built script. */
export const ownFolder = (name: "pages" | "samples"): string => fileURLToPath(new URL(name, import.meta.url));
