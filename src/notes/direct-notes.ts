import type { Api } from "../app/app";
import { sendingFailure } from "../forms/form-draft";
import { uuid } from "../kit/ids";
import { isRecord, recordsOf, textOf } from "../kit/records";

/** Notes that go to the service at once, and past the queue. A second press after a lost answer makes no second one. */
export function createDirectNotes(api: Api, owner?: string) {
  /** The id of the next note. It stays the same until the service has answered for it. */
  let requestId = uuid();

  return {
    /** Gives the id of the first topic that `isMeant` accepts. If there is none, one with this title is made. */
    async findTopic(title: string, isMeant: (title: unknown) => boolean): Promise<string> {
      const topics = recordsOf(await api("notebooks", undefined, owner, { serverFirst: true }));
      const topic = topics.find((known) => isMeant(known.title)) ?? (await api("notebooks", { title }, owner));
      return isRecord(topic) ? textOf(topic.id) : "";
    },

    /** A note that is kept as a draft brings its own id. */
    async save(note: object): Promise<void> {
      try {
        await api("notes", { requestId, ...note }, owner);
      } catch (error) {
        if (sendingFailure(error) === "taken") requestId = uuid();
        throw error;
      }
      requestId = uuid();
    },
  };
}
