/** The SHA-256 of the bytes, as 64 lowercase hex digits. */
export async function bytesDigest(bytes: BufferSource): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", bytes);
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** The SHA-256 of the text in UTF-8. */
export const textDigest = (text: string): Promise<string> => bytesDigest(new TextEncoder().encode(text));
