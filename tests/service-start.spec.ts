/*
 * Starts the built service as a second process on the data and port of a test's service, under
 * conditions that should stop or hamper it. `startAgain` gives the process and its collected
 * output, and the tests judge by exit code, by messages and by what the data or the API says
 * afterwards. Where the new process is meant to run, the test's own service is killed first.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:net";
import { faultOf, openDatabase } from "../service/database";
import { cookieName } from "../service/session";
import { steps } from "../service/steps";
import { signIn } from "../service/testing";
import { endWithProcess } from "./end-with-process";
import { expect, type TestService, test } from "./service";

/** Starts another process with the data of this service. `fileKib` limits the size of the files that it can write. */
function startAgain({ data, port }: TestService, fileKib = "unlimited") {
  // The limit is set in the shell and kept by what it starts. `exec` puts Node in the place of the
  // shell, so exit codes and signals concern the service itself.
  const child = spawn("sh", ["-c", `ulimit -f ${fileKib}; exec "${process.execPath}" dist/service/main.js`], {
    env: { ...process.env, DATA: data, PORT: String(port), SITE: "" },
  });
  endWithProcess(child);
  let output = "";
  for (const stream of [child.stdout, child.stderr])
    stream.on("data", (text: Buffer) => {
      output += text;
    });
  // A function, because the text is still growing when a test asks for it.
  return { child, output: () => output };
}

test("a second service leaves the data to the first one, also after a crash", async ({ service }) => {
  // The first round meets a service that started normally, the second one that was started again
  // after a kill.
  for (const _ of [1, 2]) {
    const { child, output } = startAgain(service);
    expect(await new Promise((ended) => child.once("exit", ended))).toBe(1);
    expect(output()).toContain("Another service is already running");
    await service.kill();
    await service.start();
  }
});

for (const [held, sentence] of [
  ["data", "Another program, perhaps an older version, is using the data"],
  ["port", "is taken"],
] as const)
  test(`a new version that can't have the ${held} of an older one changes nothing`, async ({ service }) => {
    await service.kill();
    // One step fewer than now, so the data counts as one version behind, and the new service would
    // have something to change.
    const older = steps.slice(1);
    // the first versions don't reserve their folder
    const db = openDatabase(service.data);
    db.pragma(`user_version = ${older.length}`);
    const server = createServer().listen(held === "port" ? service.port : 0, "127.0.0.1");
    await once(server, "listening");
    // Leaves just one obstacle. For `data` the connection stays open and the server listens on
    // some other free port.
    if (held === "port") db.close();

    const { child, output } = startAgain(service);
    expect(await once(child, "exit")).toEqual([1, null]);
    expect(output()).toContain(sentence);
    db.close();
    server.close();
    // it would refuse data of a later version
    expect(faultOf(service.data, older)).toBe(null);
  });

for (const [end, fileKib] of [
  ["a crash", 64],
  ["its regular end", 16],
] as const)
  test(`on a full disk the service starts after ${end}, and people read what is there`, async ({ service }) => {
    // Signs in while the service still runs without a limit. The token then goes into the cookie
    // header by hand.
    const { token } = service.change((own) => signIn(own, "Анна"));
    await service.kill();
    // the last connection tidies up when it closes
    if (end !== "a crash") service.change(() => undefined);
    const { child, output } = startAgain(service, String(fileKib));
    await expect.poll(output).toContain("QUILBA is ready");

    const headers = { cookie: `${cookieName}=${token}`, "content-type": "application/json" };
    const address = `http://127.0.0.1:${service.port}/api`;
    // The path is compared along with the status, so that a failure names it.
    for (const path of ["me", "inbox", "people", "posts", "push", "listings"])
      expect([path, (await fetch(`${address}/${path}`, { headers })).status]).toEqual([path, 200]);
    const body = JSON.stringify({ title: "Озёра", client_id: "n1" });
    const refused = await fetch(`${address}/notebooks`, { method: "POST", headers, body });
    expect([refused.status, await refused.text()]).toEqual([500, expect.stringContaining("нет места")]);
    // This process isn't the one that `service` knows, so the test has to end it itself.
    child.kill("SIGKILL");
  });
