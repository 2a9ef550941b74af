import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

export interface ModelServer {
  /** The address for the service's setting. */
  address: string;
  /** The requests that it has received. */
  asked: { model?: string; messages: { role: string; content: string }[] }[];
  /** The text to answer with, or the status of a failure. */
  answer: string | number;
  close(): Promise<void>;
}

/** Stands for the server of a language model. */
export async function openModelServer(): Promise<ModelServer> {
  const server = createServer(async (request, reply) => {
    const parts: Buffer[] = [];
    for await (const part of request) parts.push(part as Buffer);
    if (request.method !== "POST" || request.url !== "/v1/chat/completions") return reply.writeHead(404).end();
    model.asked.push(JSON.parse(Buffer.concat(parts).toString()));
    if (typeof model.answer === "number") return reply.writeHead(model.answer).end();
    const message = { role: "assistant", content: model.answer };
    return reply.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify({ choices: [{ message }] }));
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  const model: ModelServer = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    asked: [],
    answer: "",
    async close() {
      server.closeAllConnections();
      await new Promise((done) => server.close(done));
    },
  };
  return model;
}
