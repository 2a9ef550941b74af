import { base64 } from "../kit/base64";
import { resize } from "../media/resize";

const mostBytes = 10_000_000;
const mostLetters = 700_000;

/** A photo as a `data:` address, small enough to travel inside a request. */
export async function readPhoto(file: File): Promise<string> {
  if (file.size > mostBytes) throw new Error("Фото не больше 10 МБ");
  const small = await resize(file, { longestSide: 1200, quality: 0.75 });
  const address = `data:${small.type};base64,${base64(new Uint8Array(await small.arrayBuffer()))}`;
  if (address.length > mostLetters) throw new Error("Выберите менее крупное фото");
  return address;
}
