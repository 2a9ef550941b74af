// Starts two TURN relays for calls on this machine. Uses only Node itself.
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { createSocket } from "node:dgram";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findProgram } from "./machine.mjs";

const host = "127.0.0.1";

async function findPort() {
  const server = createServer();
  await new Promise((ready) => server.listen(0, host, ready));
  const { port } = server.address();
  await new Promise((closed) => server.close(closed));
  return port;
}

/** Waits until the relay answers. */
async function waitFor(relay, port) {
  const socket = createSocket("udp4");
  const question = Buffer.concat([Buffer.from("000100002112a442", "hex"), randomBytes(12)]);
  const ask = setInterval(() => socket.send(question, port, host), 20);
  try {
    await new Promise((ready, fail) => {
      socket.on("message", ready);
      relay.once("error", fail);
      relay.once("exit", (code) => fail(new Error(`turnserver ended with ${code}`)));
      setTimeout(() => fail(new Error("turnserver doesn't answer")), 20_000).unref();
    });
  } finally {
    clearInterval(ask);
    socket.close();
  }
}

/**
 * Starts a relay with this secret. It ends with the process that has started it; on Linux also when that process is
 * killed.
 */
async function startRelay(secret) {
  const port = await findPort();
  const folder = mkdtempSync(join(tmpdir(), "quilba-relay-"));
  // the secret is in a file, because every user of this machine can read a program's arguments
  const config = join(folder, "config");
  writeFileSync(
    config,
    `listening-ip=${host}
     relay-ip=${host}
     listening-port=${port}
     allow-loopback-peers
     realm=quilba
     use-auth-secret
     static-auth-secret=${secret}
     no-tls
     no-dtls
     no-cli
     userdb=:memory:
     pidfile=${join(folder, "pid")}
     log-file=stdout
     relay-threads=1
    `.replace(/^ +/gm, ""),
  );
  const setpriv = findProgram("setpriv");
  const [program, ...before] = setpriv ? [setpriv, "--pdeathsig", "KILL", "turnserver"] : ["turnserver"];
  const child = spawn(program, [...before, "-c", config], { stdio: "ignore" });
  const end = () => child.kill("SIGKILL");
  process.once("exit", end);
  child.once("exit", () => process.off("exit", end));
  try {
    await waitFor(child, port);
    return { child, address: `${host}:${port}` };
  } catch (error) {
    end();
    throw error;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/**
 * Starts two relays, so that a call survives the loss of one, and returns the settings for the service. Without
 * coturn there are none.
 */
export async function startRelays() {
  if (!findProgram("turnserver")) return { relays: [], settings: {} };
  const secret = randomBytes(24).toString("hex");
  const relays = await Promise.all([startRelay(secret), startRelay(secret)]);
  return { relays, settings: { RELAYS: relays.map(({ address }) => address).join(","), RELAY_SECRET: secret } };
}
