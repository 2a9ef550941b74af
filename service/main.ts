import type { AddressInfo } from "node:net";
import { listen } from "./connections";
import { faultOf, isDiskFull, reserveFolder } from "./database";
import { placeSamples } from "./market/hotline";
import { sendNews } from "./push/push";
import { openSampleHours } from "./samples/sample-salon";
import { publishSampleStatuses } from "./samples/sample-statuses";
import { addSamples, welcome } from "./samples/samples";
import { createServer, reportFailure, runHourly, runJobs } from "./server";
import { openService } from "./service";
import { readSettings, refuseStart } from "./settings";

// Starts the service; `npm start` runs this file.

const settings = readSettings();
const { port, site, data } = settings;
const advice = "or choose another folder: DATA=/path/to/data npm start";

/** Opens the data, or ends the start with the reason. */
function open() {
  try {
    const lock = reserveFolder(data);
    if (!lock) refuseStart(`Another service is already running with the data in ${data}. End it first, ${advice}`);
    const fault = faultOf(data);
    if (fault) refuseStart(`The service can't use the database in ${data}: ${fault}. Put a good copy there, ${advice}`);
    const service = openService(settings);
    return { lock, service, fetch: createServer(service).fetch };
  } catch (error) {
    if (!isDiskFull(error)) throw error;
    refuseStart(`The disk with ${data} is full. Make some room, ${advice}`);
  }
}

const { lock, service, fetch } = open();
service.welcome = (account) => welcome(service, account);
runJobs(service, [addSamples, publishSampleStatuses, placeSamples, openSampleHours, runHourly]);
setInterval(runHourly, 3_600_000, service);
// limits parallel pushes: a push service without an answer mustn't block the others, but too many at once would
// block the requests
let sendings = 0;
setInterval(async () => {
  if (sendings >= 4) return;
  sendings += 1;
  await sendNews(service).catch(reportFailure);
  sendings -= 1;
}, 1000);
const server = listen({ fetch, port }, () => {
  const own = server.address() as AddressInfo;
  console.log(`QUILBA is ready: ${site || `http://app.localhost:${own.port}`}`);
});
server.on("error", (error: NodeJS.ErrnoException) => {
  const reason = { EADDRINUSE: "is taken by another program", EACCES: "needs more rights" }[error.code ?? ""];
  if (!reason) throw error;
  refuseStart(`Port ${port} ${reason}. Choose another one: PORT=${port === 8080 ? 8081 : 8080} npm start`);
});
const stop = () => {
  server.close();
  service.db.close();
  lock.close();
  process.exit(0);
};
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, stop);
