/**
 * A chat counts the changes of everything that its history shows, in whatever table that is. Each message stores the
 * count of its last change, so that a device can tell which pages it has to read again. The count follows the clock:
 * after the return to a backup, another history must not come to the number that a device has.
 */
export const triggers = `
  create index if not exists messages_revision on messages (chat, revision);
  -- only the sender sees receipts, so nobody else has to read anything again
  create index if not exists messages_receipts on messages (chat, sender, receipt_revision);
  create index if not exists messages_reply on messages (reply_to) where reply_to is not null;

  -- Tables have no procedures: what is inserted here is counted, and then forgotten.
  create view if not exists changes as select '' as message, 0 as is_receipt where false;
  create trigger if not exists count_change instead of insert on changes begin
    update chats set revision = max(revision + 1, cast(1000 * unixepoch('subsec') as integer))
      where id = (select chat from messages where id = new.message);
    update messages set receipt_revision = (select revision from chats where id = chat)
      where new.is_receipt and id = new.message;
    -- replies quote the message, so they change, too
    update messages set revision = (select revision from chats where id = chat)
      where not new.is_receipt and (id = new.message or reply_to = new.message);
  end;

  create trigger if not exists message_sent after insert on messages begin
    insert into changes values (new.id, 0);
  end;
  create trigger if not exists message_changed after update of body, media, edited, deleted, pinned, expires on messages
  begin
    insert into changes values (new.id, 0);
  end;
  create trigger if not exists mark_set after insert on marks begin
    insert into changes values (new.message, new.favorite = 0 and new.hidden = 0 and new.reaction is null);
  end;
  create trigger if not exists receipt_changed after update of receipt on marks when new.receipt <> old.receipt begin
    insert into changes values (new.message, 1);
  end;
  create trigger if not exists mark_changed after update of favorite, hidden, reaction on marks
    when (new.favorite, new.hidden, new.reaction) is not (old.favorite, old.hidden, old.reaction)
  begin
    insert into changes values (new.message, 0);
  end;
  create trigger if not exists timer_changed after update of ttl on chats when new.ttl <> old.ttl begin
    insert into changes select id, 0 from messages where chat = new.id order by created desc limit 1;
  end;
  create trigger if not exists name_changed after update of profile on accounts when new.name <> old.name begin
    insert into changes select id, 0 from messages where sender = new.id;
  end;
  -- The buttons of a channel's post. What readers write under it only counts there: nobody reads a history again for that.
  create trigger if not exists buttons_chosen after insert on channel_posts begin
    insert into changes values (new.post, 0);
  end;
  create trigger if not exists buttons_changed after update of comments, discuss, question, direct, poll on channel_posts
    when (new.comments, new.discuss, new.question, new.direct, new.poll)
      is not (old.comments, old.discuss, old.question, old.direct, old.poll)
  begin
    insert into changes values (new.post, 0);
  end;
  -- What has ended on a card: a device that holds it must not go on showing it. Answers and steps only count there.
  create trigger if not exists place_ended after update of stopped on live_places when new.stopped <> old.stopped begin
    insert into changes values (new.id, 0);
  end;
  create trigger if not exists poll_ended after update of closed on chat_polls when new.closed <> old.closed begin
    insert into changes values (new.id, 0);
  end;
  create trigger if not exists event_ended after update of cancelled on chat_events
    when new.cancelled <> old.cancelled
  begin
    insert into changes values (new.id, 0);
  end;`;

/** SQL: the chat's revision for one reader. */
export const revisionFor = (chat: string, reader: string) => `
  max(coalesce((select max(revision) from messages where chat = ${chat}), 0),
    coalesce((select max(receipt_revision) from messages where chat = ${chat} and sender = ${reader}), 0))`;
