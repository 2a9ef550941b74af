import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { portRefusal } from "../scripts/port.mjs";
import { type Listening, listen } from "./connections";
import { faultOf, isDiskFull, isOpenInOldForm, reserveFolder } from "./database";
import { placeSamples } from "./market/hotline";
import { sendNews } from "./push/push";
import { openSampleHours } from "./samples/sample-salon";
import { publishSampleStatuses } from "./samples/sample-statuses";
import { addSamples, welcome } from "./samples/samples";
import { createServer, reportFailure, runHourly, runJobs } from "./server";
import { openService, type Service } from "./service";
import { readSettings, refuseStart, type Settings } from "./settings";

/** Takes the port, or ends the process with the reason why it can't. */
async function takePort({ fetch, port }: Listening): Promise<Server> {
  return new Promise((ready) => {
    const server = listen({ fetch, port }, () => ready(server));
    server.on("error", (error: NodeJS.ErrnoException) => {
      const refusal = portRefusal(port, error.code);
      if (!refusal) throw error;
      refuseStart(refusal);
    });
  });
}

/**
 * Takes the port and then opens the data, or ends the process with the reason. Who can't start leaves the data as they
 * are, because a service that uses them may be older. The first requests wait until everything is open.
 */
async function open(settings: Settings) {
  const { data, port } = settings;
  const advice = "or choose another folder: DATA=/path/to/data npm start";
  try {
    const lock = reserveFolder(data);
    if (!lock) refuseStart(`Another service is already running with the data in ${data}. End it first, ${advice}`);
    if (isOpenInOldForm(data))
      refuseStart(`Another program, perhaps an older version, is using the data in ${data}. End it first, ${advice}`);
    const server = await takePort({ fetch: (...request) => app.fetch(...request), port });
    const fault = faultOf(data);
    if (fault) refuseStart(`The service can't use the database in ${data}: ${fault}. Put a good copy there, ${advice}`);
    const service = openService(settings);
    const app = createServer(service);
    return { lock, server, service };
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
  const { lock, server, service } = await open(settings);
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
  const { port } = server.address() as AddressInfo;
  console.log(`QUILBA is ready: ${settings.site || `http://app.localhost:${port}`}`);
  const stop = () => {
    for (const timer of timers) clearInterval(timer);
    server.close();
    server.closeAllConnections();
    lock.close();
  };
  return { port, service, stop };
}
