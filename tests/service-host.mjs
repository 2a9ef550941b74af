// Runs the built service for one journey after the other: a start from nothing takes more processor time than most
// journeys need of it. `service-process` starts this file.
import { startService } from "../dist/service/running.js";

let running;
process.on("message", async (env) => {
  running?.stop();
  running = env === "end" ? undefined : await startService(env);
  process.send(running?.port ?? 0);
});
process.on("disconnect", () => process.exit());
