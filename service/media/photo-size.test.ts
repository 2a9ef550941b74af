/*
 * Writes the first bytes of pictures, spelled in hex, to a temporary folder and checks the size
 * that a row with such a file gets. One function serves all cases and remembers sizes by media, so
 * each case needs a name of its own, which also names its file.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { Service } from "../service";
import { createPhotoSizes } from "./photo-size";

const data = mkdtempSync(join(tmpdir(), "quilba-"));
mkdirSync(join(data, "files"));
afterAll(() => rmSync(data, { recursive: true }));
const withSize = createPhotoSizes({ settings: { data } } as Service);

const text = (letters: string) => Buffer.from(letters, "latin1").toString("hex");
/** The mark of the camera in a JPEG: 6 means that it was held upright. */
const exif = (turn: string) => `ffe10022${text("Exif\0\0MM")}002a00000008000101120003000000010${turn}0000${"00000000"}`;
/**
 * After the marker and the length come one byte, the height 0258 = 600 and then the width 0320 =
 * 800.
 */
const lines = "ffc0001108025803200301220002110103110100"; // 800 × 600

// VP8X stores each side less one: 1f0300, lowest byte first, is 799 and means 800. Half a JPEG
// ends before its size, so the read past the end throws and the size stays unknown.
for (const [name, mime, hex, size] of [
  ["a JPEG", "image/jpeg", `ffd8ffe000104a46494600010100000100010000${lines}`, [800, 600]],
  ["a JPEG of a phone that was held upright", "image/jpeg", `ffd8${exif("006")}${lines}`, [600, 800]],
  ["a JPEG of a phone that lay on its side", "image/jpeg", `ffd8${exif("001")}${lines}`, [800, 600]],
  ["a PNG", "image/png", "89504e470d0a1a0a0000000d4948445200000320000002580802000000", [800, 600]],
  ["a GIF", "image/gif", "47494638396120035802", [800, 600]],
  ["a WebP", "image/webp", `${text("RIFF")}00000000${text("WEBPVP8X")}0a000000000000001f0300570200`, [800, 600]],
  ["a lossy WebP", "image/webp", `${text("RIFF")}00000000${text("WEBPVP8 ")}000000000000009d012a20035802`, [800, 600]],
  ["half a JPEG", "image/jpeg", "ffd8ffe00010", null],
  ["a drawing", "image/svg+xml", text("<svg/>"), null],
] as const) {
  test(`${name}: ${size?.join(" × ") ?? "unknown"}`, () => {
    writeFileSync(join(data, "files", name), Buffer.from(hex, "hex"));
    const row = { media: name, media_mime: mime };
    expect(withSize(row)).toEqual(size ? { ...row, media_width: size[0], media_height: size[1] } : row);
  });
}
