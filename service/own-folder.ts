import { fileURLToPath } from "node:url";

/**
 * A folder that belongs to the service. This file has the same relative path to it in the source and in the bundled
 * script.
 */
export const ownFolder = (name: "pages" | "samples"): string => fileURLToPath(new URL(name, import.meta.url));
