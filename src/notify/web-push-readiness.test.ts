/*
 * Checks which obstacle is named when several apply, since the user should hear first about the
 * one to remove first.
 */
import { expect, test } from "vitest";
import { webPushReadiness } from "./web-push-readiness";

/**
 * Meets every condition, so each row below changes only what its case is about.
 */
const phone = {
  secure: true,
  ios: false,
  standalone: false,
  serviceWorker: true,
  pushManager: true,
  notification: true,
  permission: "default",
} as const;
const iPhone = { ...phone, ios: true, standalone: true };

for (const [name, conditions, reason] of [
  ["a browser that can", phone, /^$/],
  ["an installed app on an iPhone", iPhone, /^$/],
  ["an open line", { ...phone, secure: false, pushManager: false }, /HTTPS/],
  ["Safari on an iPhone", { ...iPhone, standalone: false, pushManager: false, permission: "denied" }, /На экран Домой/],
  ["an old iPhone", { ...iPhone, pushManager: false }, /iOS\/iPadOS 16.4/],
  ["a refusal on an iPhone", { ...iPhone, permission: "denied" }, /настройки iPhone\/iPad/],
] as const)
  test(name, () => {
    const readiness = webPushReadiness(conditions);
    // Safari on an iPhone also lacks `pushManager` and is denied, yet the advice has to be the
    // home screen.
    expect(readiness.reason).toMatch(reason);
    expect(readiness.ready).toBe(readiness.reason === "");
  });
