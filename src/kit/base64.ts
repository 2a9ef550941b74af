/** A multiple of three bytes, whose Base64 ends without padding: the texts of the pieces can be joined. */
const pieceLength = 3 * 4096;

export function base64(bytes: Uint8Array): string {
  let text = "";
  for (let start = 0; start < bytes.length; start += pieceLength)
    text += btoa(String.fromCharCode(...bytes.subarray(start, start + pieceLength)));
  return text;
}

export const fromBase64 = (text: string): Uint8Array<ArrayBuffer> =>
  Uint8Array.from(atob(text), (sign) => sign.charCodeAt(0));
