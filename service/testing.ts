import { randomBytes, randomUUID } from "node:crypto";
import type { Service } from "./service";
import { hashOf, openSession } from "./session";

/** Lets tests sign in without the usual steps. The service itself never loads this file. */

/** Creates an account with this name if there is none, and a browser that is signed in to it. */
export function signIn(service: Service, name: string): { account: string; token: string } {
  const profile = {
    name,
    role: "Клиент",
    roles: '["Клиент"]',
    country: "Россия",
    city: "Казань",
    district: "",
    bio: "",
  };
  const more = { lat: null, lng: null, radius: 30, territories: "[]", invite_allow: "[]", invite_policy: "all" };
  const token = randomBytes(32).toString("base64url");
  return service.atomic(() => {
    const found = service.one<{ id: string }>("select id from accounts where name = ?", name);
    const account = found?.id ?? randomUUID();
    if (!found) {
      const text = JSON.stringify({ ...profile, ...more, allow_messages: 1, allow_calls: 1, courier: "" });
      service.run("insert into accounts (id, created, profile) values (?, ?, ?)", account, service.now(), text);
    }
    service.run("insert into browsers (hash) values (?)", hashOf(token));
    openSession(service, hashOf(token), account);
    return { account, token };
  });
}
