// `npm run bench [name …]`: runs the measurements. Each compares the app with the limit of the platform in the same
// run.
import { readdirSync } from "node:fs";
import { giveUp, installPackages, installProgram, installPrograms, must, requireNode, run } from "./machine.mjs";

requireNode();
const names = readdirSync("bench").flatMap((file) => /^([^_].*)\.ts$/.exec(file)?.[1] ?? []);
const wanted = process.argv.slice(2);
const unknown = wanted.find((name) => !names.includes(name));
if (unknown) giveUp(`No measurement is called "${unknown}". There are ${names.join(", ")}.`);
installPackages();
installPrograms();
// the measurements of media compare with it
installProgram("ffmpeg");
must(process.execPath, ["scripts/build.mjs"]);
for (const name of wanted.length > 0 ? wanted : names) {
  console.log(`\n== ${name}`);
  if (run(process.execPath, ["--import", "tsx", `bench/${name}.ts`]) !== 0) process.exitCode = 1;
}
