import type { Service } from "../service";
import { isReferenced, removeFile } from "./files";
import { isArchived, uploads } from "./storage";

/**
 * Deletes files when their last message, note or publication has been deleted or has expired. A file that was never
 * used stays, because its message may still wait on a device without a network.
 */
export const tables = `
  -- files that somebody no longer uses; others may still use them
  create table if not exists unused_files (id text primary key) without rowid;`;

export const triggers = `
  create trigger if not exists message_file_left after update of media on messages when old.media is not new.media begin
    insert or ignore into unused_files select old.media where old.media is not null;
  end;
  create trigger if not exists note_file_left after update of media on notes when old.media is not new.media begin
    insert or ignore into unused_files select old.media where old.media is not null;
  end;
  create trigger if not exists post_file_left after delete on posts when old.media is not null begin
    insert or ignore into unused_files values (old.media);
  end;`;

export function afterHourly(service: Service): void {
  const { all, run } = service;
  // the message was cancelled while its file was being uploaded
  run(
    `insert or ignore into unused_files
       select files.id from cancelled join ${uploads} using (account, message) join files on files.id = file`,
  );
  for (const { id } of all<{ id: string }>("select id from unused_files")) {
    if (!isReferenced(service, id) && !isArchived(service, id)) removeFile(service, id);
    // the row goes last, so that the next hour continues after a crash
    run("delete from unused_files where id = ?", id);
  }
}
