PRAGMA foreign_keys=OFF;
BEGIN TRANSACTION;
CREATE TABLE accounts (
    id text primary key,
    created integer not null,
    nickname text unique,
    phone_visibility text not null default 'none',
    account_type text not null default 'personal',
    caption text not null default '',
    birth text not null default '',
    profile text,
    name text generated always as (coalesce(json_extract(profile, '$.name'), '')) virtual
  );
INSERT INTO accounts VALUES('account-anna',1792486800000,'anna_bel','contacts','business','Мастерская у реки','1990-02-28','{"name":"Анна Белова","bio":"Переплёт и реставрация книг","role":"Мастер","roles":"[\"Мастер\",\"Клиент\"]","courier":"","invite_policy":"all","invite_allow":"[]","territories":"[{\"country\":\"Россия\",\"city\":\"Казань\",\"districts\":[\"Вахитовский\"],\"lat\":55.7961,\"lng\":49.1064,\"radius\":10,\"active\":true}]","country":"Россия","city":"Казань","district":"Вахитовский","lat":55.7961,"lng":49.1064,"radius":10,"allow_messages":true,"allow_calls":true}');
INSERT INTO accounts VALUES('account-boris',1792486800000,NULL,'none','personal','','','{"name":"Борис Громов","bio":"Переплёт и реставрация книг","role":"Мастер","roles":"[\"Мастер\",\"Клиент\"]","courier":"","invite_policy":"all","invite_allow":"[]","territories":"[]","country":"Россия","city":"Казань","district":"Вахитовский","lat":null,"lng":null,"radius":10,"allow_messages":true,"allow_calls":true}');
INSERT INTO accounts VALUES('account-vera',1792486800000,NULL,'none','personal','','','{"name":"Вера","bio":"Переплёт и реставрация книг","role":"Мастер","roles":"[\"Мастер\",\"Клиент\"]","courier":"","invite_policy":"all","invite_allow":"[]","territories":"[{\"country\":\"Россия\",\"city\":\"Казань\",\"districts\":[\"Вахитовский\"],\"lat\":55.7961,\"lng\":49.1064,\"radius\":10,\"active\":true}]","country":"Россия","city":"Казань","district":"Вахитовский","lat":55.7961,"lng":49.1064,"radius":10,"allow_messages":true,"allow_calls":true}');
CREATE TABLE browsers (hash text primary key, session text);
INSERT INTO browsers VALUES('55579b557896d0ce1764c47fed644f9b35f58bad620674af23f356d80ed0c503','b8e23e6c-ee75-476b-9203-36729c758540');
INSERT INTO browsers VALUES('0df89317e02535902d116be0f27294a75145339bf4af53fb35131aea8071a0e1','c5a67aab-417d-46e8-83e3-8899ce70ae43');
INSERT INTO browsers VALUES('c7f6d322bc205f26de153999e8d923b63b9261ce34bcb0ef1b9c711f843e05d5','c5056084-a434-4ff5-9516-5a87fb37105b');
CREATE TABLE next_browsers (
    hash text primary key references browsers (hash) on delete cascade,
    old text not null unique references browsers (hash) on delete cascade
  ) without rowid;
CREATE TABLE sessions (
    id text primary key,
    browser text not null references browsers (hash) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    created integer not null,
    expires integer not null,
    unique (browser, account)
  );
INSERT INTO sessions VALUES('b8e23e6c-ee75-476b-9203-36729c758540','55579b557896d0ce1764c47fed644f9b35f58bad620674af23f356d80ed0c503','account-anna',1792486800000,1824022800000);
INSERT INTO sessions VALUES('c5a67aab-417d-46e8-83e3-8899ce70ae43','0df89317e02535902d116be0f27294a75145339bf4af53fb35131aea8071a0e1','account-boris',1792486800000,1824022800000);
INSERT INTO sessions VALUES('c5056084-a434-4ff5-9516-5a87fb37105b','c7f6d322bc205f26de153999e8d923b63b9261ce34bcb0ef1b9c711f843e05d5','account-vera',1792486800000,1824022800000);
CREATE TABLE known_browsers (
    account text not null references accounts (id) on delete cascade,
    browser text not null references browsers (hash) on delete cascade,
    primary key (account, browser)
  ) without rowid;
INSERT INTO known_browsers VALUES('account-anna','55579b557896d0ce1764c47fed644f9b35f58bad620674af23f356d80ed0c503');
INSERT INTO known_browsers VALUES('account-boris','0df89317e02535902d116be0f27294a75145339bf4af53fb35131aea8071a0e1');
INSERT INTO known_browsers VALUES('account-vera','c7f6d322bc205f26de153999e8d923b63b9261ce34bcb0ef1b9c711f843e05d5');
CREATE TABLE logins (
    contact text primary key,
    account text not null references accounts (id) on delete cascade,
    confirmed integer not null
  );
INSERT INTO logins VALUES('+79161234567','account-anna',1792487220000);
INSERT INTO logins VALUES('boris@mail.example','account-boris',1792487220000);
CREATE TABLE sign_ins (
    id text primary key,
    browser text not null references browsers (hash) on delete cascade,
    channel text not null,
    contact text not null,
    purpose text not null,
    nickname text,
    -- who adds the contact, when it is added to an account
    asker text references accounts (id) on delete cascade,
    -- null when no code was sent
    code text,
    call_phone text,
    wrong integer not null default 0,
    paused_until integer not null default 0,
    is_confirmed integer not null default 0,
    -- the account that this sign-in may open, and whether it was made for it
    opens text references accounts (id) on delete cascade,
    is_new integer not null default 0,
    is_done integer not null default 0,
    created integer not null,
    expires integer not null
  );
INSERT INTO sign_ins VALUES('PNDqRqT0Tls5QkNDp98SIQFoGTSk_YHM','c7f6d322bc205f26de153999e8d923b63b9261ce34bcb0ef1b9c711f843e05d5','email','new@mail.example','login',NULL,NULL,'95b0594d19b54da988157c24cf0f25f743b55d7ec0b66cbf523619a75aebd3f4',NULL,0,0,0,NULL,0,0,1792489500000,1792489800000);
CREATE TABLE wrong_call_codes (contact text not null, at integer not null);
INSERT INTO wrong_call_codes VALUES('+79161234567',1792489500000);
CREATE TABLE pins (
    account text primary key references accounts (id) on delete cascade,
    salt blob not null,
    hash blob not null,
    wrong integer not null default 0,
    paused_until integer not null default 0
  ) without rowid;
INSERT INTO pins VALUES('account-anna',X'0d347fae177fb7c8dad985f94fc1dbbf',X'767d38f3ebbe1969e02cab5adb7ef08c734afa4684a2397fbc5121c1f2d48e67',0,0);
CREATE TABLE calls_done (
    account text not null,
    call text not null,
    key text not null,
    hash text not null,
    reply text not null,
    primary key (account, call, key)
  ) without rowid;
INSERT INTO calls_done VALUES('account-anna','group','group-1','7a5d4efeb83760551ff5090a2984faa76f86fedfa8d760a7a68b5912635ac4f4','{"id":"b6908569-4551-478c-b434-8b893ac96e3c"}');
INSERT INTO calls_done VALUES('account-anna','note','note-1','01884efa89a8d8ba333e29e98a9a347609acfbb84189223b0fa09bbed8f43c82','{"id":"4e452459-370e-49c9-a8cc-14cfd6c49db3"}');
INSERT INTO calls_done VALUES('account-anna','thread','message-1','985caee3bfcc99347863e694615c4ea3caf0511be7b9de241479a212a394500d','{"ok":true}');
INSERT INTO calls_done VALUES('account-anna','thread','message-6','054282ffda545ca55fd6bd7669129d53844d68666ee1608ffdc515093739baed','{"ok":true}');
INSERT INTO calls_done VALUES('account-boris','discussion','topic-1','fe70c96472067d94c875bbcc1ab01e5d2879ca322a3c6959f6f0c7cb4504d734','{"ok":true,"id":"topic-1"}');
INSERT INTO calls_done VALUES('account-boris','group','group-2','b4cd5999f6eb635e124a24b5f68de6f698017ab80fe401f30c4e268fff7bf2cd','{"id":"4fef6c6e-ac66-4434-9ae8-bdb78b12ed41"}');
INSERT INTO calls_done VALUES('account-boris','thread','message-2','37934fedd59215cca54c20dbc780d49d4a331f90e34e234576b403949b8aa422','{"ok":true}');
INSERT INTO calls_done VALUES('account-boris','thread','message-3','c75b8fb0522bb7b1b4a891aa7412cec5e774d6954561893b579c388b351f75e5','{"ok":true}');
INSERT INTO calls_done VALUES('account-boris','thread','message-4','33d78352f3233870f582c6403dad4760dc1d8390c132cbe434dc04800e0d074a','{"ok":true}');
INSERT INTO calls_done VALUES('account-boris','thread','message-5','18632c95db60a9f03c3452bbaa2e01ba38e88ead6782a0b82a905c84df3ce356','{"ok":true}');
INSERT INTO calls_done VALUES('account-boris','thread','message-7','96e4f1451a104c4f17714417554ef5b958e2106da59d95df896b4882cb768cd0','{"ok":true}');
INSERT INTO calls_done VALUES('account-boris','upload','message-3','1fca82a7906d595cad11719198a2e54ed1a6fefe419088e6063486da1d687e24','{"id":"609a17d4-579b-44ed-b433-2b88b5b040a0"}');
CREATE TABLE relations (
    account text not null references accounts (id) on delete cascade,
    kind text not null check (kind in ('contacts', 'blocks')),
    peer text not null references accounts (id) on delete cascade,
    primary key (account, kind, peer)
  ) without rowid;
INSERT INTO relations VALUES('account-anna','blocks','account-vera');
INSERT INTO relations VALUES('account-anna','contacts','account-boris');
CREATE TABLE call_preferences (
    account text not null references accounts (id) on delete cascade,
    -- "*" for everybody
    peer text not null,
    calls integer not null,
    voice integer not null,
    primary key (account, peer)
  ) without rowid;
INSERT INTO call_preferences VALUES('account-anna','account-boris',0,1);
CREATE TABLE avatars (
    account text primary key references accounts (id) on delete cascade,
    -- another one with every photo, so that the pages load it anew
    revision text not null,
    mime text not null,
    bytes blob not null
  );
INSERT INTO avatars VALUES('account-anna','4ed29ff8-c211-48d5-9c5f-0a5bdc8052b3','image/jpeg',X'ffd8ffe0');
CREATE TABLE files (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    name text not null,
    mime text not null,
    bytes integer not null,
    sha256 text not null,
    purpose text not null default '',
    created integer not null
  );
INSERT INTO files VALUES('609a17d4-579b-44ed-b433-2b88b5b040a0','account-boris','Маршрут.txt','text/plain',34,'c49f7d3577ddb09d8f839528992d406085415bc4120c2b7d6a7f3d2109ec8cec','',1792487760000);
CREATE TABLE chats (
    id text primary key,
    scope text not null check (scope in ('chat', 'group')),
    ttl integer not null default 0,
    -- a personal chat: the one of these two, the smaller id first
    first text references accounts (id) on delete cascade,
    second text references accounts (id) on delete cascade,
    context text not null default '',
    listing text,
    section text not null default 'chats',
    -- a group, forum or channel
    owner text references accounts (id),
    title text not null default '',
    topic text not null default '',
    format text not null default '',
    access text not null default 'open',
    description text not null default '',
    rules text not null default '',
    country text not null default '',
    city text not null default '',
    district text not null default '',
    lat real,
    lng real,
    radius text not null default '',
    created integer not null,
    unique (first, second)
  );
INSERT INTO chats VALUES('73611f5b-4d70-4fc4-90f3-8811576f2068','chat',0,'account-anna','account-boris','',NULL,'chats',NULL,'','','','open','','','','','',NULL,NULL,'',1792487580000);
INSERT INTO chats VALUES('b6908569-4551-478c-b434-8b893ac96e3c','group',0,NULL,NULL,'',NULL,'chats','account-anna','Лыжи','Спорт','Форум','open','Собираемся по субботам','','Россия','Казань','',NULL,NULL,'5',1792488840000);
INSERT INTO chats VALUES('4fef6c6e-ac66-4434-9ae8-bdb78b12ed41','group',0,NULL,NULL,'',NULL,'chats','account-boris','Пекарня','Спорт','Канал','closed','Собираемся по субботам','','Россия','Казань','',NULL,NULL,'5',1792489080000);
CREATE TABLE members (
    chat text not null references chats (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    status text not null default 'accepted' check (status in ('accepted', 'pending', 'rejected', 'invited')),
    note text not null default '',
    inviter text,
    -- the end of a timed access
    expires integer,
    pinned integer not null default 0,
    archived integer not null default 0,
    favorite integer not null default 0,
    mute_until integer not null default 0,
    theme text not null default 'mint',
    draft text not null default '',
    draft_revision text not null default '',
    sent_revision text not null default '',
    read_at integer not null default 0,
    primary key (chat, account)
  ) without rowid;
INSERT INTO members VALUES('4fef6c6e-ac66-4434-9ae8-bdb78b12ed41','account-anna','invited','','account-boris',NULL,0,0,0,0,'mint','','','',0);
INSERT INTO members VALUES('4fef6c6e-ac66-4434-9ae8-bdb78b12ed41','account-boris','accepted','',NULL,NULL,0,0,0,0,'mint','','','',0);
INSERT INTO members VALUES('4fef6c6e-ac66-4434-9ae8-bdb78b12ed41','account-vera','pending','Возьмите',NULL,NULL,0,0,0,0,'mint','','','',0);
INSERT INTO members VALUES('73611f5b-4d70-4fc4-90f3-8811576f2068','account-anna','accepted','',NULL,NULL,0,0,0,0,'sand','Возьми термос','draft-1','',0);
INSERT INTO members VALUES('73611f5b-4d70-4fc4-90f3-8811576f2068','account-boris','accepted','',NULL,NULL,0,0,0,0,'mint','','','',0);
INSERT INTO members VALUES('b6908569-4551-478c-b434-8b893ac96e3c','account-anna','accepted','',NULL,NULL,0,0,0,0,'mint','','','',0);
INSERT INTO members VALUES('b6908569-4551-478c-b434-8b893ac96e3c','account-boris','accepted','',NULL,NULL,0,0,0,0,'mint','','','',0);
CREATE TABLE messages (
    id text primary key,
    chat text not null references chats (id) on delete cascade,
    sender text not null references accounts (id),
    body text not null,
    media text,
    reply_to text,
    -- rises strictly within a chat, so that it orders the messages and marks a place among them
    created integer not null,
    expires integer,
    edited integer not null default 0,
    deleted integer not null default 0,
    forwarded integer not null default 0,
    pinned integer not null default 0
  );
INSERT INTO messages VALUES('message-1','73611f5b-4d70-4fc4-90f3-8811576f2068','account-anna','Едем в субботу?',NULL,NULL,1792487640000,NULL,0,0,0,0);
INSERT INTO messages VALUES('message-2','73611f5b-4d70-4fc4-90f3-8811576f2068','account-boris','Едем. Маршрут вложу',NULL,'message-1',1792487700000,NULL,0,0,0,1);
INSERT INTO messages VALUES('message-3','73611f5b-4d70-4fc4-90f3-8811576f2068','account-boris','','609a17d4-579b-44ed-b433-2b88b5b040a0',NULL,1792487820000,NULL,0,0,0,0);
INSERT INTO messages VALUES('message-4','73611f5b-4d70-4fc4-90f3-8811576f2068','account-boris','Исправлено',NULL,NULL,1792487880000,NULL,1,0,0,0);
INSERT INTO messages VALUES('message-5','73611f5b-4d70-4fc4-90f3-8811576f2068','account-boris','',NULL,NULL,1792488000000,NULL,0,1,0,0);
INSERT INTO messages VALUES('message-6','73611f5b-4d70-4fc4-90f3-8811576f2068','account-anna','Только на день',NULL,NULL,1792488180000,1792574580000,0,0,0,0);
INSERT INTO messages VALUES('message-7','b6908569-4551-478c-b434-8b893ac96e3c','account-boris','Лыжня готова',NULL,NULL,1792488960000,NULL,0,0,0,0);
CREATE TABLE marks (
    message text not null references messages (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    receipt integer not null default 0,
    favorite integer not null default 0,
    hidden integer not null default 0,
    reaction text,
    primary key (message, account)
  ) without rowid;
INSERT INTO marks VALUES('message-2','account-anna',2,0,0,'🔥');
INSERT INTO marks VALUES('message-3','account-anna',0,1,0,NULL);
CREATE TABLE discussions (
    id text primary key,
    chat text not null references chats (id) on delete cascade,
    author text not null references accounts (id),
    parent text not null default '',
    title text not null default '',
    body text not null,
    created integer not null
  );
INSERT INTO discussions VALUES('topic-1','b6908569-4551-478c-b434-8b893ac96e3c','account-boris','','Мази','Чем мажете?',1792489020000);
CREATE TABLE reports (
    message text not null references messages (id) on delete cascade,
    account text not null references accounts (id) on delete cascade,
    reason text not null,
    created integer not null
  );
INSERT INTO reports VALUES('message-4','account-anna','Проверка',1792488540000);
CREATE TABLE cancelled (
    account text not null references accounts (id) on delete cascade,
    message text not null,
    primary key (account, message)
  ) without rowid;
INSERT INTO cancelled VALUES('account-anna','message-cancelled');
CREATE TABLE stages (
    id text primary key,
    account text not null references accounts (id) on delete cascade,
    request text not null,
    name text not null default '',
    mime text not null default '',
    size integer not null default 0,
    sha256 text not null default '',
    offset integer not null default 0,
    state text not null default 'uploading'
      check (state in ('uploading', 'verified', 'published', 'expired', 'cancelled', 'removed')),
    updated integer not null,
    unique (account, request)
  );
INSERT INTO stages VALUES('47530eac-9b5d-43ec-9421-cfce2ad0cc9f','account-anna','large-file-0000001','Поход.mp4','video/mp4',10,'84d89877f0d4041efb6bf91a16f0248f2fd573e6af05c19f96bedb9f882f7882',4,'uploading',1792489440000);
CREATE TABLE notebooks (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    title text not null,
    created integer not null
  );
INSERT INTO notebooks VALUES('important-3da50766-2b6c-4e52-9a4f-7b7d08533f60','account-anna','Важное',1792488480000);
INSERT INTO notebooks VALUES('a90756e3-94cc-411e-b3e8-c62bdacd80fc','account-anna','Дела',1792489260000);
CREATE TABLE notes (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    notebook text not null references notebooks (id) on delete cascade,
    body text not null,
    revision integer not null default 0,
    due_at integer,
    pinned integer not null default 0,
    media text,
    source text not null default '',
    state text not null default 'active' check (state in ('active', 'archive', 'trash')),
    created integer not null,
    updated integer not null
  );
INSERT INTO notes VALUES('ec0493a6-ebdc-464e-b1f8-9fec70728636','account-anna','important-3da50766-2b6c-4e52-9a4f-7b7d08533f60','',0,NULL,0,'609a17d4-579b-44ed-b433-2b88b5b040a0','Сообщение','active',1792488480000,1792488480000);
INSERT INTO notes VALUES('4e452459-370e-49c9-a8cc-14cfd6c49db3','account-anna','a90756e3-94cc-411e-b3e8-c62bdacd80fc','Купить мазь',0,NULL,1,NULL,'','active',1792489320000,1792489320000);
CREATE TABLE address_book (
    id text primary key,
    owner text not null references accounts (id) on delete cascade,
    name text not null,
    phone text not null,
    email text not null,
    comment text not null,
    info text not null
  );
INSERT INTO address_book VALUES('44debe79-7608-471c-95a4-d7091100da00','account-anna','Боря','','boris@mail.example','Сосед','');
CREATE INDEX sessions_account on sessions (account);
CREATE INDEX logins_account on logins (account);
CREATE INDEX sign_ins_contact on sign_ins (contact, created);
CREATE INDEX wrong_call_codes_contact on wrong_call_codes (contact, at);
CREATE INDEX files_owner on files (owner);
CREATE INDEX members_account on members (account, status);
CREATE UNIQUE INDEX messages_chat on messages (chat, created);
CREATE INDEX messages_expires on messages (expires) where expires is not null;
CREATE INDEX messages_media on messages (media) where media is not null;
CREATE INDEX discussions_chat on discussions (chat, created);
CREATE INDEX notebooks_owner on notebooks (owner, created);
CREATE INDEX notes_notebook on notes (notebook, state);
CREATE INDEX notes_media on notes (media) where media is not null;
CREATE INDEX address_book_owner on address_book (owner);
COMMIT;
