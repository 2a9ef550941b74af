import { type ChildProcess, fork } from "node:child_process";
import { endWithProcess } from "./end-with-process";

/** Processes whose service has ended. They take the next one, which saves its start. */
const free: ServiceProcess[] = [];

/** A process that runs one service at a time. */
export class ServiceProcess {
  private constructor(private readonly child: ChildProcess) {}

  static take(): ServiceProcess {
    const last = free.pop();
    if (last?.child.connected) return last;
    const child = fork("tests/service-host.mjs", {
      execArgv: ["--enable-source-maps"],
      stdio: ["ignore", "ignore", "inherit", "ipc"],
    });
    endWithProcess(child);
    return new ServiceProcess(child);
  }

  get pid(): number | undefined {
    return this.child.pid;
  }

  /** Starts a service with these settings, and returns its port. */
  async start(env: NodeJS.ProcessEnv): Promise<number> {
    return this.ask(env);
  }

  /** Ends the service. */
  async release(): Promise<void> {
    await this.ask("end");
    free.push(this);
  }

  /** Ends the process as a power cut would. */
  async kill(): Promise<void> {
    const ended = this.ended();
    this.child.kill("SIGKILL");
    await ended;
  }

  /** Ends the processes that nobody has taken. */
  static async endFree(): Promise<void> {
    for (const process of free.splice(0)) {
      const ended = process.ended();
      process.child.disconnect();
      await ended;
    }
  }

  private async ended(): Promise<void> {
    const { child } = this;
    if (child.exitCode === null) await new Promise((done) => child.once("exit", done));
  }

  private async ask(wish: NodeJS.ProcessEnv | "end"): Promise<number> {
    const { child } = this;
    return new Promise((answer, fail) => {
      const end = (code: number) => fail(new Error(`the service ended with ${code}`));
      child.once("exit", end);
      child.once("message", (port: number) => {
        child.off("exit", end);
        answer(port);
      });
      child.send(wish);
    });
  }
}
