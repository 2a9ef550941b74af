/*
 * Stores likes, comments, reviews and offers for a listing and returns them as the asking account
 * may see them. New entries first open the listing, which refuses those who may not see it. Taking
 * back a like and deciding on an offer work on the stored rows instead, so they still succeed
 * after the listing is closed. A repeated request counts as a success: offers and comments are
 * recognised by a request key, reviews and decisions by comparison with the stored row.
 */
import { randomUUID } from "node:crypto";
import type { Hono } from "hono";
import { isRental } from "../../src/model/listing";
import { type ReplyStatus, replyActions, replyDecisions, replyStatuses } from "../../src/model/listing-replies";
import { longestAnswer } from "../../src/model/longest-texts";
import { needName } from "../account/profile";
import { choiceOf, idOf, neededText, numberOf, readBody, textOf } from "../body";
import { oneOf } from "../database";
import { once } from "../once";
import { isApart } from "../privacy";
import { Refusal } from "../refusal";
import { insertRow, type Service } from "../service";
import type { Env } from "../session";
import { rublesOf } from "./listing-changes";
import { type OpenListing, openListing } from "./listings";

/** Comments, reviews and offers of other people for a listing. */
export const tables = `
  create table if not exists listing_replies (
    id text primary key,
    listing text not null references listings (id) on delete cascade,
    author text not null references accounts (id) on delete cascade,
    price real not null,
    body text not null,
    status text not null default 'pending' ${oneOf("status", replyStatuses)},
    created integer not null,
    unique (listing, author)
  );
  create index if not exists listing_replies_author on listing_replies (author);
  create table if not exists listing_comments (
    id text primary key,
    listing text not null references listings (id) on delete cascade,
    author text not null references accounts (id) on delete cascade,
    body text not null,
    created integer not null
  );
  create index if not exists listing_comments_listing on listing_comments (listing, created);
  create table if not exists listing_reviews (
    listing text not null references listings (id) on delete cascade,
    author text not null references accounts (id) on delete cascade,
    rating integer not null,
    body text not null,
    updated integer not null,
    primary key (listing, author)
  ) without rowid;`;

/** SQL: whether the author and `@account` haven't blocked each other. */
const isHeard = `not ${isApart("author", "@account")}`;
/** SQL: an accepted offer stays visible after a block. */
const isReplyShown = `(${isHeard} or listing_replies.status in ('selected', 'completed'))`;

export function routes(app: Hono<Env>, service: Service): void {
  const { one, all, run, now, atomic } = service;

  app.get("/api/listing-activity", (context) => {
    const { account } = context.var;
    // This must come first, because it refuses whoever may not see the listing and the queries
    // below don't check that again.
    const { id, published } = openListing(service, account, context.req.query("listing"));
    const readRows = <Row>(sql: string) => all<Row>(sql, { id, account });
    // The text ends inside a `where`, so callers append their conditions with `and`. Both joined
    // tables have an `id`, which is why the queries name the table for it.
    const from = (table: string) => `from ${table} join accounts on accounts.id = author where listing = @id`;
    // All rows are read, because they give both the number of likes and whether the viewer's own
    // is among them. Blocks don't reduce this number, unlike that of the reviews.
    const likes = readRows<{ account: string }>("select account from listing_likes where listing = @id");
    // Newest first. The author settles ties, since this table is declared without a rowid.
    const reviews = readRows<{ rating: number }>(
      `select author, coalesce(name, '') as name, rating, body, updated ${from("listing_reviews")} and ${isHeard}
       order by updated desc, author`,
    );
    // The sum covers only reviews that this viewer may see, so two viewers can get different
    // averages. Without reviews the average is 0, because 0 / 0 would give NaN.
    const sum = reviews.reduce((total, { rating }) => total + rating, 0);
    // In `replies`, `and` binds tighter than `or`: an author gets his own offer in any case, the
    // owner gets those that `isReplyShown` lets through, and others get none. The outer brackets
    // keep the `or` from reaching offers for other listings.
    return context.json({
      liked: likes.some((like) => like.account === account),
      likes: likes.length,
      closed: !published,
      replies: readRows(
        `select listing_replies.id, author, coalesce(name, '') as name, price, body, status ${from("listing_replies")}
           and (author = @account or ${isReplyShown} and (select owner from listings where id = @id) = @account)
         order by listing_replies.created, listing_replies.rowid`,
      ),
      comments: readRows(
        `select coalesce(name, '') as name, body, listing_comments.created ${from("listing_comments")} and ${isHeard}
         order by listing_comments.created, listing_comments.rowid`,
      ),
      reviews,
      ratingAverage: reviews.length > 0 ? sum / reviews.length : 0,
      ratingCount: reviews.length,
    });
  });

  app.post("/api/listing-like", async (context) => {
    const { listing, active } = await readBody(context);
    const { account } = context.var;
    // Anything but an exact true removes the like. Only adding one opens the listing, so a like
    // can still be taken back after the listing has been closed or its owner has blocked the
    // account. Repeating either request succeeds.
    if (active === true)
      run(
        "insert or ignore into listing_likes (listing, account, created) values (?, ?, ?)",
        openListing(service, account, listing).id,
        account,
        now(),
      );
    else run("delete from listing_likes where listing = ? and account = ?", textOf(listing, 100), account);
    return context.json({ ok: true });
  });

  /** Opens a listing for an answer, which needs a published one. */
  function openPublished(account: string, id: unknown): OpenListing {
    const listing = openListing(service, account, id);
    // This is reached by those who can open an unpublished listing, such as its owner. For others
    // `openListing` has already thrown.
    if (!listing.published) throw new Refusal(422, "Объявление снято с публикации.");
    needName(service, account);
    return listing;
  }

  // Runs inside `once`, so a request whose key is known doesn't get here. The listing is checked
  // before the fields of the form, and an own listing before anything else about it.
  function addReply(account: string, form: Record<string, unknown>): void {
    const listing = openPublished(account, form.listing);
    if (listing.owner === account) throw new Refusal(403, "На своё объявление откликнуться нельзя.");
    if (isRental(listing)) throw new Refusal(422, "Выберите даты в календаре объекта.");
    if (!listing.allow_messages) throw new Refusal(403, "Автор не принимает отклики.");
    // The price is normalised before it is compared: "850.50" becomes 850.5 and equals the stored
    // number.
    const reply = { price: rublesOf(form.price), body: neededText(form.body, longestAnswer, "Ваше предложение") };
    // There is at most one row, as listing and author are unique together. The status isn't read,
    // so a withdrawn offer still occupies that place.
    const old = one<typeof reply>(
      "select price, body from listing_replies where listing = ? and author = ?",
      listing.id,
      account,
    );
    // the same offer again, from a form that has lost its id or from another device
    if (old?.price === reply.price && old.body === reply.body) return;
    if (old) throw new Refusal(422, "Вы уже откликнулись на это объявление.");
    // The status is left to the table's default, 'pending', from which decisions start.
    insertRow(service, "listing_replies", {
      id: randomUUID(),
      listing: listing.id,
      author: account,
      created: now(),
      ...reply,
    });
  }

  // Moves an offer from one status to another. For each action `replyDecisions` names the side
  // that may take it, the status it needs and the status it leads to. The caller wraps this in
  // `atomic`, so the status that is checked is the one that gets updated.
  function decide(account: string, form: Record<string, unknown>): void {
    const decision = replyDecisions[choiceOf(form.action, replyActions)];
    // Strangers, unknown ids and a wrong listing all end in the same 404. A block hides a pending
    // offer from the owner here, but not a selected one. Whether the listing is published isn't
    // asked, so agreed work can be confirmed after it is closed.
    const reply = one<{ id: string; status: ReplyStatus; owner: string; author: string }>(
      `select listing_replies.id, listing_replies.status, owner, author
       from listing_replies join listings on listings.id = listing
       where listing_replies.id = @reply and listing = @listing and @account in (owner, author)
         and ${isReplyShown}`,
      { reply: textOf(form.reply, 100), listing: textOf(form.listing, 100), account },
    );
    if (!reply) throw new Refusal(404, "Отклик не найден.");
    // `decision.by` is the name of a column, "owner" or "author", and so picks the account that
    // has to match.
    if (reply[decision.by] !== account) throw new Refusal(403, "Это решает другая сторона.");
    // repeated, because the first answer was lost
    if (reply.status === decision.to) return;
    // This has to follow the check for a repetition: a second "select" finds 'selected' instead of
    // 'pending' and would be refused here.
    if (reply.status !== decision.from) throw new Refusal(422, "Отклик уже изменён. Откройте объявление заново.");
    run("update listing_replies set status = ? where id = ?", decision.to, reply.id);
  }

  app.post("/api/listing-reply", async (context) => {
    // The key is kept out of `form`, so that it isn't part of the body that is compared. A request
    // without one gets a random key and can't be recognised as a repetition by it.
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    // Decisions need no key, because the status shows whether one has been carried out.
    if (form.action !== undefined) atomic(() => decide(account, form));
    else
      once(service, { account, call: "listing-reply", key: idOf(requestId), body: form }, () => {
        addReply(account, form);
        return { ok: true };
      });
    return context.json({ ok: true });
  });

  app.post("/api/listing-comment", async (context) => {
    const { requestId = randomUUID(), ...form } = await readBody(context);
    const { account } = context.var;
    // The table allows equal comments, so the key alone prevents doubles. The listing is opened
    // inside the callback; if it were opened before, a repetition would fail once the listing is
    // closed.
    const reply = once(service, { account, call: "listing-comment", key: idOf(requestId), body: form }, () => {
      insertRow(service, "listing_comments", {
        id: randomUUID(),
        listing: openPublished(account, form.listing).id,
        author: account,
        created: now(),
        body: neededText(form.body, longestAnswer, "Комментарий"),
      });
      return { ok: true };
    });
    return context.json(reply);
  });

  app.post("/api/listing-review", async (context) => {
    const form = await readBody(context);
    const { account } = context.var;
    const review = {
      listing: textOf(form.listing, 100),
      author: account,
      updated: now(),
      rating: numberOf(form.rating, 1, 5),
      body: neededText(form.body, longestAnswer, "Ваш отзыв"),
    };
    // `numberOf` keeps to the range from 1 to 5 but lets 4.5 through.
    if (!Number.isInteger(review.rating)) throw new Refusal(400, "Выберите оценку от 1 до 5.");
    atomic(() => {
      // The comparison leaves out `updated`, which differs with each request. It comes before the
      // listing is opened, so that a repetition succeeds on a closed one.
      const isSaved = one(
        `select 1 from listing_reviews
         where listing = @listing and author = @author and rating = @rating and body = @body`,
        review,
      );
      if (isSaved) return;
      if (openPublished(account, review.listing).owner === account)
        throw new Refusal(403, "Своё объявление оценить нельзя.");
      // Listing and author form the primary key, so a new review takes the place of the old one: 5
      // and then 4 leaves a single row with 4.
      run(
        `insert or replace into listing_reviews (listing, author, rating, body, updated)
         values (@listing, @author, @rating, @body, @updated)`,
        review,
      );
    });
    return context.json({ ok: true });
  });
}
