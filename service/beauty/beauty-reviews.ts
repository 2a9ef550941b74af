/*
 * Lets the client of a completed visit leave a review and the master answer it, each with an
 * optional photo. Both routes validate the form first and then, inside one atomic call, open the
 * visit through openVisit, settle the photo, write the row and let the replaced photo go. Review
 * and answer share one row per visit, so the answer is an update that needs the review to exist.
 */
import type { Hono } from "hono";
import { idOf, neededText, readBody, wholeOf } from "../body";
import { keepPhoto, letPhotoGo } from "../media/photo-in-form";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";

/** The reviews of visits with the masters' answers. Each visit has one of each, and both can be changed. */
export const tables = `
  create table if not exists beauty_reviews (
    visit text primary key references beauty_visits (id) on delete cascade,
    rating integer not null,
    body text not null,
    photo text references files (id),
    -- 1 when the rating counts for the master's average
    published integer not null,
    reply text,
    reply_photo text references files (id)
  ) without rowid;
  create index if not exists beauty_reviews_photo on beauty_reviews (photo) where photo is not null;
  create index if not exists beauty_reviews_reply_photo on beauty_reviews (reply_photo) where reply_photo is not null;`;

interface Visit {
  id: string;
  client: string;
  master: string;
  status: string;
  /** Null when there is no review yet. */
  rating: number | null;
  photo: string | null;
  reply_photo: string | null;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { one, run, atomic } = service;

  // Finds the visit for one of its two participants. The account is part of the query, so a
  // stranger gets the same 404 as for an unknown id, while a participant on the wrong side gets
  // 403. The left join keeps visits without a review, whose rating and photos are then null.
  function openVisit(id: string, account: string, side: "client" | "master"): Visit {
    const visit = one<Visit>(
      `select id, client, master, status, rating, photo, reply_photo
       from beauty_visits left join beauty_reviews on visit = id where id = ? and ? in (client, master)`,
      id,
      account,
    );
    if (!visit) throw new Refusal(404, "Запись не найдена. Обновите страницу.");
    if (visit[side] !== account)
      throw new Refusal(403, side === "client" ? "Отзыв оставляет клиент." : "На отзыв отвечает мастер.");
    return visit;
  }

  app.post("/api/beauty/review", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const visit = idOf(id);
    const review = {
      visit,
      rating: wholeOf(form.rating, 1, 5, "Выберите оценку от 1 до 5."),
      body: neededText(form.body, 2000, "Текст"),
      published: Number(form.published === true),
    };
    atomic(() => {
      const { status, photo: old } = openVisit(visit, account, "client");
      if (status !== "completed") throw new Refusal(422, "Отзыв можно оставить после завершённого визита.");
      // The photo already on the review is passed as known, so that an edit can be told from a new
      // upload.
      const photo = keepPhoto(service, { account, value: form.photo, known: old, name: "Фото к отзыву.jpg" });
      // A second review of the same visit overwrites the first. The reply columns aren't in the
      // update, so the master's answer survives the client's edit.
      run(
        `insert into beauty_reviews (visit, rating, body, photo, published) values (@visit, @rating, @body, @photo, @published)
         on conflict do update set rating = @rating, body = @body, photo = @photo, published = @published`,
        { ...review, photo },
      );
      // Comes after the write, because until then the row still refers to the old file.
      letPhotoGo(service, old, photo);
    });
    return context.json({ ok: true });
  });

  app.post("/api/beauty/review-reply", async (context) => {
    const { id, ...form } = await readBody(context);
    const { account } = context.var;
    const visit = idOf(id);
    const reply = neededText(form.body, 2000, "Текст");
    atomic(() => {
      const { rating, reply_photo: old } = openVisit(visit, account, "master");
      // The rating column can't be null, so null means there is no row. Without this check the
      // update would match nothing, and the master would be told that the answer was saved.
      if (rating === null) throw new Refusal(422, "Клиент ещё не оставил отзыв.");
      const photo = keepPhoto(service, { account, value: form.photo, known: old, name: "Фото к отзыву.jpg" });
      run("update beauty_reviews set reply = ?, reply_photo = ? where visit = ?", reply, photo, visit);
      letPhotoGo(service, old, photo);
    });
    return context.json({ ok: true });
  });
}
