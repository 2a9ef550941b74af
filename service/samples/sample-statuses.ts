import { statusEnd } from "../../src/model/status-life";
import type { Service } from "../service";
import { addSampleFile, type SampleFile } from "./sample-files";

/** Sample statuses. They end after a day like all others, so each start publishes them again. */

const statuses: {
  author: string;
  /** How many minutes before the start it was published. */
  ago: number;
  text: string;
  file?: SampleFile;
}[] = [
  { author: "marina", ago: 320, file: "lake.jpg", text: "Ладога, шесть утра. Ради этого стоило встать в четыре" },
  { author: "marina", ago: 38, file: "train.webm", text: "Электричка 7:40, место у окна" },
  { author: "timur", ago: 95, file: "lights.jpg", text: "Гирлянду проверил: горит вся" },
  {
    author: "sonya",
    ago: 210,
    text: "Ищу атлас мира 1957 года, можно без обложки.\n\nВзамен переплету вам любую книгу",
  },
];

export function publishSampleStatuses(service: Service): void {
  const { one, run, atomic, now } = service;
  if (!one("select 1 from accounts where id = 'sample-marina'")) return;
  atomic(() => {
    for (const [index, { author, ago, text, file }] of statuses.entries()) {
      const id = `sample-status-${index + 1}`;
      const created = now() - ago * 60_000;
      // updates the old row, to keep its likes and comments
      if (run("update posts set created = ?, expires = ? where id = ?", created, statusEnd(created), id)) continue;
      const owner = `sample-${author}`;
      const media = file ? addSampleFile(service, owner, file) : null;
      run(
        `insert into posts (id, author, kind, body, audience, media, country, city, created, expires)
         select ?, id, 'story', ?, 'all', ?, 'Россия', json_extract(profile, '$.city'), ?, ? from accounts where id = ?`,
        id,
        text,
        media,
        created,
        statusEnd(created),
        owner,
      );
    }
  });
}
