export type Reply = object | ((body: Record<string, unknown>) => Response | Promise<Response>);

/** Replaces the body of the document by that of a page. */
export function showPage(markup: string): void {
  const page = new DOMParser().parseFromString(markup, "text/html");
  const content = page.querySelector(".shell") ?? page.querySelector("main");
  if (!content) throw new Error("no page");
  document.body.append(content);
}

/** A server that gives these replies and records what was posted. */
export function createServer(replies: Record<string, Reply>) {
  const sent: [string, Record<string, unknown>][] = [];
  async function fetcher(url: string, options?: RequestInit): Promise<Response> {
    const body = JSON.parse(String(options?.body ?? "{}"));
    if (options?.method === "POST") sent.push([url, body]);
    const reply = replies[url] ?? (() => Response.json({ error: `нет ${url}` }, { status: 404 }));
    return typeof reply === "function" ? reply(body) : Response.json(reply);
  }
  return { sent, fetcher };
}
