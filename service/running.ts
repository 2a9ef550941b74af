import type { AddressInfo } from "node:net";
import { listen } from "./connections";
import { faultOf, isDiskFull, reserveFolder } from "./database";
import { placeSamples } from "./market/hotline";
import { sendNews } from "./push/push";
import { openSampleHours } from "./samples/sample-salon";
import { publishSampleStatuses } from "./samples/sample-statuses";
import { addSamples, welcome } from "./samples/samples";
import { createServer, reportFailure, runHourly, runJobs } from "./server";
import { openService, type Service } from "./service";
import { readSettings, refuseStart, type Settings } from "./settings";

/** Opens the data, or ends the process with the reason. */
function open(settings: Settings) {
  const { data } = settings;
  const advice = "or choose another folder: DATA=/path/to/data npm start";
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

export interface RunningService {
  port: number;
  service: Service;
  /** Releases the port and the data. Requests that are still being answered can use the database to their end. */
  stop(): void;
}

/** Starts a service with the settings of this environment, or ends the process with the reason why it can't start. */
export async function startService(env: NodeJS.ProcessEnv): Promise<RunningService> {
  const settings = readSettings(env);
  const { port, site } = settings;
  const { lock, service, fetch } = open(settings);
  service.welcome = (account) => welcome(service, account);
  runJobs(service, [addSamples, publishSampleStatuses, placeSamples, openSampleHours, runHourly]);
  const timers = [setInterval(runHourly, 3_600_000, service)];
  // limits parallel pushes: a push service without an answer mustn't block the others, but too many at once would
  // block the requests
  let sendings = 0;
  const sendNextNews = async () => {
    if (sendings >= 4) return;
    sendings += 1;
    await sendNews(service).catch(reportFailure);
    sendings -= 1;
  };
  timers.push(setInterval(sendNextNews, 1000));
  return new Promise((ready) => {
    const server = listen({ fetch, port }, () => {
      const own = server.address() as AddressInfo;
      console.log(`QUILBA is ready: ${site || `http://app.localhost:${own.port}`}`);
      const stop = () => {
        for (const timer of timers) clearInterval(timer);
        server.close();
        server.closeAllConnections();
        lock.close();
      };
      ready({ port: own.port, service, stop });
    });
    server.on("error", (error: NodeJS.ErrnoException) => {
      const reason = { EADDRINUSE: "is taken by another program", EACCES: "needs more rights" }[error.code ?? ""];
      if (!reason) throw error;
      refuseStart(`Port ${port} ${reason}. Choose another one: PORT=${port === 8080 ? 8081 : 8080} npm start`);
    });
  });
}
