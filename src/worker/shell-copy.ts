/**
 * A copy of a reply for the cache: the whole body, without the address and the headers that only concern the transfer.
 */
export function copyReply({ status, statusText, headers: received }: Response, body: ArrayBuffer): Response {
  const headers = new Headers(received);
  headers.delete("content-length");
  headers.delete("content-encoding");
  return new Response(body, { status, statusText, headers });
}

/** Whether a script or style has the content type without which the browser refuses it. Other files may have any. */
export function hasUsableType(path: string, { headers }: Response): boolean {
  const type = headers.get("content-type") ?? "";
  if (/\.m?js$/.test(path)) return /^(application|text)\/(java|ecma)script\s*(;|$)/i.test(type);
  if (path.endsWith(".css")) return /^text\/css\s*(;|$)/i.test(type);
  return true;
}

/** A saved page has the headers of the day on which it was saved, but it must follow the policy of today. */
export function withPolicy(reply: Response, policy: string | undefined): Response {
  if (!policy || !reply.headers.get("content-type")?.startsWith("text/html")) return reply;
  const { body, status, statusText } = reply;
  const headers = new Headers(reply.headers);
  headers.set("content-security-policy", policy);
  return new Response(body, { status, statusText, headers });
}
