/**
 * What has changed in tables that people already have: SQL, one step after the other. The number of steps that a data
 * folder has seen is its version. New tables need no step.
 *
 * A step is added at the end and never changes once it has landed. It meets the tables as the step before it left them,
 * which may be long ago: it uses nothing of today's code, and makes a new table itself when it fills it. SQLite adds
 * and renames columns; for anything else build the table anew under another name, copy the rows, drop the old one and
 * rename. What hangs on the rows stays meanwhile.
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
];
