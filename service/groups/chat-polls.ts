/*
 * Keeps polls beside the chat messages that announce them, and connects them to the shared card
 * routes. The options are stored as one JSON list, and a vote refers to an option by its position
 * there, so the order of a stored list must never change. A vote carries the whole new selection,
 * which is compared with the stored one so that only the differences are written. Reading combines
 * the polls with counts per option and per voter.
 */
import type { Hono } from "hono";
import { pollOptions, pollOptionsRule } from "../../src/groups/poll-options";
import { choiceOf, listOf, neededText, textOf } from "../body";
import { Refusal } from "../refusal";
import type { Service } from "../service";
import type { Env } from "../session";
import { type CardRow, cardRoutes, clearCards } from "./chat-cards";

/** Polls in conversations. Each belongs to the message that announces it, and disappears with it. */
export const tables = `
  create table if not exists chat_polls (
    id text primary key references messages (id) on delete cascade,
    chat text not null references chats (id) on delete cascade,
    question text not null,
    -- a list of texts; a vote contains a position in it
    options text not null,
    multiple integer not null,
    closed integer not null default 0
  ) without rowid;
  create index if not exists chat_polls_chat on chat_polls (chat);
  create table if not exists poll_answers (
    poll text not null references chat_polls (id) on delete cascade,
    choice integer not null,
    account text not null references accounts (id) on delete cascade,
    primary key (poll, choice, account)
  ) without rowid;`;

/**
 * Removes the polls whose message is deleted or has expired. Their votes refer to them with a
 * cascading key.
 */
export const hourly = (service: Service): void => clearCards(service, "chat_polls");

/**
 * The columns of chat_polls without id and chat, which cardRoutes adds. The options are still JSON
 * text here, and multiple and closed are 0 or 1.
 */
interface Poll {
  question: string;
  options: string;
  multiple: number;
  closed: number;
}

export function routes(app: Hono<Env>, service: Service): void {
  const { all, run } = service;

  /** Reads the options and votes of all polls with two more queries. */
  function show(polls: (CardRow & Poll)[], account: string): object[] {
    const ids = JSON.stringify(polls.map(({ id }) => id));
    // One row per option that has votes; mine is 1 when the reader's vote is among them.
    const answers = all<{ poll: string; choice: number; count: number; mine: number }>(
      `select poll, choice, count(*) as count, max(account = ?) as mine from poll_answers
       where poll in (select value from json_each(?)) group by poll, choice`,
      account,
      ids,
    );
    // People can't be counted by adding up the options when several may be chosen: if one person
    // picks two options and another picks one, there are three votes but two voters.
    const voters = all<{ poll: string; count: number }>(
      `select poll, count(distinct account) as count from poll_answers
       where poll in (select value from json_each(?)) group by poll`,
      ids,
    );
    return polls.map(({ id, scope, target, owner, expires, question, options, multiple, closed }) => ({
      id,
      scope,
      target,
      owner,
      expires,
      question,
      multiple: multiple === 1,
      closed: closed === 1,
      voters: voters.find(({ poll }) => poll === id)?.count ?? 0,
      options: (JSON.parse(options) as string[]).map((text, index) => {
        // An option without votes has no row, and is shown with 0 and as not selected.
        const its = answers.find(({ poll, choice }) => poll === id && choice === index);
        return { index, text, count: its?.count ?? 0, selected: its?.mine === 1 };
      }),
    }));
  }

  // Replaces the votes of one account by the given selection. An empty selection withdraws them
  // all. The result is false when the selection equals the stored votes.
  function answer({ id, options, multiple, closed }: CardRow & Poll, account: string, selection: unknown): boolean {
    // The valid positions as texts, because choiceOf compares texts: three options give "0", "1"
    // and "2".
    const places = [...(JSON.parse(options) as string[]).keys()].map(String);
    // The set drops repeated positions, so [1, 1] is a single choice and passes the next check.
    const wanted = new Set(listOf(selection, 12, (index) => Number(choiceOf(String(index), places))));
    if (wanted.size > 1 && !multiple) throw new Refusal(400, "В этом опросе можно выбрать один вариант.");
    const given = all<{ choice: number }>(
      "select choice from poll_answers where poll = ? and account = ?",
      id,
      account,
    );
    // With stored votes 0 and 2 and the selection 2 and 3, the vote for 0 is gone, 3 is fresh, and
    // the row for 2 stays untouched.
    const gone = given.filter(({ choice }) => !wanted.has(choice));
    const fresh = [...wanted].filter((index) => !given.some(({ choice }) => choice === index));
    // a repeated vote changes nothing, and is accepted even after the end of the poll
    if (gone.length + fresh.length === 0) return false;
    if (closed) throw new Refusal(409, "Опрос завершён: ответы больше не принимаются.");
    for (const { choice } of gone)
      run("delete from poll_answers where poll = ? and choice = ? and account = ?", id, choice, account);
    // A plain insert is enough: positions that already have a row were filtered out, so the
    // primary key can't collide.
    for (const choice of fresh)
      run("insert into poll_answers (poll, choice, account) values (?, ?, ?)", id, choice, account);
    return true;
  }

  cardRoutes<Poll>(app, service, {
    path: "/api/chat-polls",
    kind: "polls",
    table: "chat_polls",
    missing: "Опрос не найден.",
    show,
    create(form) {
      const question = neededText(form.question, 300, "Вопрос опроса");
      // Each text is read with a generous limit first; pollOptions then decides about the list as
      // a whole, and gives nothing usable for one that breaks the rule.
      const options = pollOptions(listOf(form.options, 12, (text) => textOf(text, 1000)));
      if (!options) throw new Refusal(400, pollOptionsRule);
      // Only a real true allows several choices. Any other value, even the text "true", makes a
      // poll with one choice.
      const row = { question, options: JSON.stringify(options), multiple: form.multiple === true ? 1 : 0, closed: 0 };
      // the options are there, too, because a forwarded message and an export come without the card
      return { body: [`Опрос: ${question}`, ...options.map((text) => `• ${text}`)].join("\n"), row };
    },
    change(poll, { account, isManager }, { action, selection }) {
      // Voting is open to everybody who can see the card; closing is left to managers.
      if (choiceOf(action, ["vote", "close"]) === "vote") return answer(poll, account, selection);
      if (!isManager) throw new Refusal(403, "Завершить опрос может его автор или создатель группы.");
      // Closing a closed poll changes no row, so it returns false and the revision stays as it is.
      return run("update chat_polls set closed = 1 where id = ? and closed = 0", poll.id) > 0;
    },
  });
}
