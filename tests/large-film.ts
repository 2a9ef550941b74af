import type { FaultyNetwork } from "./faulty-network";

/** For journeys in which a film is on its way when its page ends. */

/** The MP4 film with so many more bytes, which players skip. */
export function longer(film: Buffer, bytes: number): Buffer {
  const filling = Buffer.alloc(bytes);
  filling.writeUInt32BE(bytes);
  filling.write("free", 4);
  return Buffer.concat([film, filling]);
}

/** Slows the line down, and notes where in its file each piece that leaves begins. */
export function watchPieces(network: FaultyNetwork): readonly number[] {
  const offsets: number[] = [];
  network.delayMs = 200;
  network.onCall = ({ url, headers }) => {
    if (url?.startsWith("/api/upload-staging/chunk")) offsets.push(Number(headers["x-quilba-upload-offset"]));
  };
  return offsets;
}
