// Tries the service's port. It uses only Node itself, because a start does this before it changes anything.
import { createServer } from "node:net";

/** Says why the service can't have this port, by the code of the server's error; undefined for any other error. */
export function portRefusal(port, code) {
  const advice = `PORT=${Number(port) === 8080 ? 8081 : 8080} npm start`;
  if (code === "EADDRINUSE")
    return `Port ${port} is taken. If QUILBA is already running there, end it first; otherwise choose another one: ${advice}`;
  if (code === "EACCES") return `Port ${port} needs more rights. Choose another one: ${advice}`;
}

/** Says why the service can't have this port now; undefined when nothing speaks against it. */
export async function tryPort(port) {
  const server = createServer();
  try {
    await new Promise((ready, fail) => server.once("error", fail).listen(port, "127.0.0.1", ready));
    await new Promise((closed) => server.close(closed));
  } catch (error) {
    return portRefusal(port, error.code);
  }
}
