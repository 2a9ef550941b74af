/*
 * Stores who did what in a salon and when. Callers pass a finished text, and the time comes from
 * the service's clock.
 */
import { insertRow, type Service } from "../service";

/** The history of changes in a salon, for its owner. */
export const tables = `
  create table if not exists crm_changes (
    org text not null references beauty_orgs (id) on delete cascade,
    created integer not null,
    action text not null,
    actor text not null
  );
  create index if not exists crm_changes_org on crm_changes (org);`;

/**
 * Adds a row on every call, so callers skip it when nothing changed.
 */
export const noteChange = (service: Service, org: string, actor: string, action: string): void =>
  insertRow(service, "crm_changes", { org, actor, action, created: service.now() });
