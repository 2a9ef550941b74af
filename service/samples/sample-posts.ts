/*
 * Fills the feed with sample posts, their likes and their comments. addSamplePosts goes through
 * one array, stores the attached file first, then the post that refers to it, and then the marks
 * and comments that refer to the post. Times are counted back from the service's clock, and ids
 * come from the position in the array.
 */
import type { Service } from "../service";
import { addSampleFile, type SampleFile } from "./sample-files";

/** Sample posts and reels, so that nobody begins with an empty feed. */

interface SamplePost {
  /**
   * A short name like those in likedBy and comments; idOf puts "sample-" before it to get the
   * account id.
   */
  author: string;
  /** How many minutes ago it was published. */
  ago: number;
  topic: string;
  text: string;
  file?: SampleFile;
  /**
   * Only the narrower audience is written out. Posts without it are stored with "all".
   */
  audience?: "contacts";
  likedBy?: string[];
  comments?: [author: string, text: string][];
}

/**
 * Positions become ids, from sample-post-1 on, so a new entry belongs at the end if the existing
 * ids are to stay.
 */
const posts: SamplePost[] = [
  {
    author: "timur",
    ago: 52,
    topic: "Путешествия",
    file: "snow.webm",
    text: "Первый снег на набережной. Велосипед в сарай, санки во двор",
    likedBy: ["marina", "sonya", "anna"],
    comments: [
      ["sonya", "У нас во дворе уже крепость"],
      ["timur", "Завтра приду с лопатой"],
    ],
  },
  {
    author: "anna",
    ago: 190,
    topic: "Дом",
    text: "С утра ржаной на закваске и улитки с маком. Четыре буханки держу под прилавком до восьми вечера: скажите, что вы из Квилбы.",
    likedBy: ["sonya", "olga"],
    comments: [["olga", "Одну мне, пожалуйста, зайду после работы"]],
  },
  {
    author: "marina",
    ago: 640,
    topic: "Путешествия",
    file: "lake.jpg",
    text: "Ладога, шесть утра. Ветер стих, и вода держит каждое дерево",
    likedBy: ["timur", "sonya", "ilya", "anna", "olga"],
    comments: [
      ["ilya", "Где это место?"],
      ["marina", "Второй мыс от станции, девять километров пешком"],
    ],
  },
  {
    author: "ilya",
    ago: 1530,
    topic: "Бизнес",
    text: "Собрал договор аренды на двух страницах: без мелкого шрифта и с понятным порядком возврата залога. Кому нужен образец, напишите.",
    likedBy: ["anna"],
  },
  {
    author: "sonya",
    ago: 2950,
    topic: "Творчество",
    text: "Переплела атлас 1957 года. Корешок льняной, все карты целы, на Каспии чья-то пометка карандашом: «здесь были».",
    likedBy: ["marina", "timur"],
  },
  {
    author: "olga",
    ago: 4400,
    topic: "Бьюти",
    text: "На субботу освободилось время: 11:00 и 13:30. Кабинет 214.",
  },
  {
    author: "marina",
    ago: 5900,
    topic: "Дом",
    file: "lights.jpg",
    audience: "contacts",
    text: "Повесили гирлянду раньше всех в доме. Соседи уже спрашивают, где брали",
    likedBy: ["sonya"],
  },
];

const idOf = (name: string) => `sample-${name}`;

export function addSamplePosts(service: Service): void {
  const { run, now } = service;
  for (const [
    index,
    { author, ago, topic, text, file, audience = "all", likedBy = [], comments = [] },
  ] of posts.entries()) {
    const id = `sample-post-${index + 1}`;
    const created = now() - ago * 60_000;
    // Null for a post without a file.
    const media = file ? addSampleFile(service, idOf(author), file) : null;
    // The city comes from the author's stored profile, so the account has to exist before;
    // otherwise the subquery gives null. Only snow.webm makes a reel: a post with any other file,
    // even a video, is stored as "post".
    run(
      `insert into posts (id, author, kind, body, topic, audience, media, country, city, created)
       values (?, ?, ?, ?, ?, ?, ?, 'Россия', (select json_extract(profile, '$.city') from accounts where id = ?), ?)`,
      id,
      idOf(author),
      file === "snow.webm" ? "reel" : "post",
      text,
      topic,
      audience,
      media,
      idOf(author),
      created,
    );
    for (const name of likedBy)
      run("insert into post_marks (post, account, kind, created) values (?, ?, 'like', ?)", id, idOf(name), created);
    // The comments are one minute apart, beginning a minute after the post, which keeps them in
    // the order of the array.
    for (const [place, [name, body]] of comments.entries())
      run(
        "insert into post_comments (id, post, author, body, created) values (?, ?, ?, ?, ?)",
        `${id}-${place + 1}`,
        id,
        idOf(name),
        body,
        created + (place + 1) * 60_000,
      );
  }
}
