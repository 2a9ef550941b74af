import { startService } from "./running";

// Starts the service; `npm start` runs this file.

const { service, stop } = await startService(process.env);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) {
  process.on(signal, () => {
    stop();
    service.db.close();
    process.exit(0);
  });
}
