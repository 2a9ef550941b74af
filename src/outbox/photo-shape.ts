import { html, type Markup } from "../kit/html";

/** The attributes of a photo by which its place is kept before it is there. */
export const photoShape = (width = 0, height = 0): Markup | false =>
  width > 0 && height > 0 && html` width="${width}" height="${height}"`;

/** The photos that this page shows from their own files, by address. */
const known = new Map<string, Markup | false>();

/** Hears of the photos that are being attached. */
export function rememberShape({ target }: Event): void {
  if (!(target instanceof HTMLImageElement) || known.has(target.src)) return;
  known.set(target.src, photoShape(target.naturalWidth, target.naturalHeight));
}

/** What was first drawn without its shape keeps that place, also once it has arrived: nothing may move. */
export function localShape(address: string): Markup | false {
  const shape = known.get(address) ?? false;
  known.set(address, shape);
  return shape;
}
