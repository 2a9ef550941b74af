// `npm run bench [name …]`: runs the measurements. Each compares the app with the limit of the platform in the same
// run.
import { readdirSync } from "node:fs";
import { installPackages, installProgram, installPrograms, must, requireNode, run } from "./machine.mjs";

requireNode();
installPackages();
installPrograms();
// the measurements of media compare with it
installProgram("ffmpeg");
must(process.execPath, ["scripts/build.mjs"]);
const wanted = process.argv.slice(2);
const benches = readdirSync("bench").filter((file) => file.endsWith(".ts") && !file.startsWith("_"));
for (const file of benches) {
  const name = file.slice(0, -3);
  if (wanted.length > 0 && !wanted.includes(name)) continue;
  console.log(`\n== ${name}`);
  if (run(process.execPath, ["--import", "tsx", `bench/${file}`]) !== 0) process.exitCode = 1;
}
