/**
 * Changes to existing tables: SQL, one step after the other. The number of applied steps is the version of a data
 * folder. New tables need no step.
 *
 * Add steps at the end, and never change one that has landed. A step runs on tables in the state that the step
 * before it has left, so it uses no current code and creates new tables itself when it fills them. SQLite can add
 * and rename columns. For other changes, build the table under a new name, copy the rows, drop the old one and
 * rename. References to its rows remain meanwhile.
 */
export const steps: readonly string[] = [
  `alter table chats add column revision integer not null default 0;
   alter table messages add column revision integer not null default 0;
   alter table messages add column receipt_revision integer not null default 0;`,
  // the first versions had no pushes yet
  `create table if not exists push_subscriptions (
     session text primary key references sessions (id) on delete cascade,
     endpoint text not null unique,
     p256dh text not null,
     auth text not null
   ) without rowid;
   alter table push_subscriptions add column has_reminders integer not null default 0;`,
  // files were kept for ever: whether one is still used is looked up before it goes
  `create table if not exists unused_files (id text primary key) without rowid;
   insert or ignore into unused_files
     select json_extract(reply, '$.id') from calls_done join messages on messages.id = key where call = 'upload'
     union select id from stages where state = 'published';`,
  // numbers that were confirmed before count for the PINs of today
  `create table if not exists dating_profiles (
     account text primary key references accounts (id) on delete cascade,
     id text not null,
     name text not null default '',
     about text not null default '',
     country text not null default '',
     city text not null default '',
     is_chosen integer not null default 0,
     salt blob,
     hash blob,
     wrong integer not null default 0,
     locked_until integer not null default 0
   ) without rowid;
   alter table dating_profiles add column pin_set integer not null default 0;
   update dating_profiles set pin_set = 1000 * strftime('%s', 'now');
   alter table accounts add column phone_chosen integer not null default 0;
   alter table sign_ins add column sender text not null default '';`,
  // it held names with "ё", which a search for "е" doesn't find; the next start fills it again
  "drop table if exists searched_people;",
  // what was written on the pages of forums had no mark, or that of the conversation: nothing of it counts as unread
  `alter table members add column entries_read_at integer not null default 0;
   update members set entries_read_at = (select max(created) from discussions where discussions.chat = members.chat)
     where chat in (select chat from discussions);`,
  // Others saw the newest number of a person, and go on seeing it. What was added since `phone_chosen` came stays
  // private: the PINs know when that was.
  `update accounts set phone_chosen =
     coalesce((select min(pin_set) from dating_profiles where pin_set > 0), 1000 * strftime('%s', 'now')) + 999
     where phone_chosen = 0 and phone_visibility <> 'none';`,
  // Where the mark of a conversation stands at an entry, somebody has read the page up to there: what came later is new.
  // Data with a mark for the page already go on with that one.
  `update members set entries_read_at = read_at where (select user_version from pragma_user_version) < 6
     and exists (select 1 from discussions where discussions.chat = members.chat and created = read_at);`,
  // it counted from 1; the start writes it anew
  "drop trigger if exists count_change;",
];
