/*
 * Writes chats straight into the service's tables: addConversations creates a peer account, a chat
 * and its two members, then hands the messages to addMessage, all inside one service.atomic call.
 */
import { randomUUID } from "node:crypto";
import type { Service } from "../service/service";

/** Adds a message and returns its id. */
export function addMessage(service: Service, chat: string, sender: string, created: number, body: string): string {
  const id = randomUUID();
  const sql = "insert into messages (id, chat, sender, body, created) values (?, ?, ?, ?, ?)";
  service.run(sql, id, chat, sender, body, created);
  return id;
}

/** Adds personal chats with one message each; the first one has `messages` of them. */
export function addConversations(service: Service, owner: string, count: number, messages: number): string[] {
  const start = Date.now() - messages * 1000;
  return service.atomic(() =>
    Array.from({ length: count }, (_, index) => {
      const [chat, peer] = [randomUUID(), randomUUID()];
      const profile = JSON.stringify({ name: `Собеседник ${index}`, city: "Казань" });
      service.run("insert into accounts (id, created, profile) values (?, ?, ?)", peer, start, profile);
      // Sorting puts the lower id into `first` and the higher into `second`, whoever owns the
      // chat.
      const pair = [owner, peer].sort();
      service.run(
        "insert into chats (id, scope, first, second, created) values (?, 'chat', ?, ?, ?)",
        chat,
        ...pair,
        start,
      );
      for (const account of pair)
        service.run("insert into members (chat, account, read_at) values (?, ?, ?)", chat, account, Date.now());
      for (let place = 0; place < (index === 0 ? messages : 1); place += 1) {
        const text = `Сообщение ${place} ${"о том, как прошёл день. ".repeat(place % 5)}`;
        // The owner writes messages 0, 3, 6 and so on, the peer the others. With `messages` = 100,
        // the first chat ends one second before the start of this call, while chat 3 has a single
        // message from 100.003 seconds before it.
        addMessage(service, chat, place % 3 ? peer : owner, start + place * 1000 - index, text);
      }
      return chat;
    }),
  );
}
