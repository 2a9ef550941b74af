/** What the office of a salon keeps: clients, visits, prices, money. */
export const tables = `
  create table if not exists crm_records (
    id text primary key,
    org text not null references beauty_orgs (id) on delete cascade,
    -- empty: of the whole organisation
    branch text not null default '',
    kind text not null,
    version integer not null,
    payload text not null,
    archived integer not null default 0
  );
  create index if not exists crm_records_org on crm_records (org, kind);`;
