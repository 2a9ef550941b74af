import { unheard } from "../kit/faults";
import { messageOf, statusOf } from "../kit/records";
import { type ForwardAttemptStore, UncertainForward } from "./forward-attempt-store";

/**
 * The selected messages of a conversation, in the order of selection, and the action that runs on them. Another
 * conversation begins with an empty selection; uncertain forwards are remembered for each conversation.
 */

export type SelectionAction = "hide" | "delete" | "favorite" | "pin" | "forward";

export interface BatchOptions {
  owner: string;
  /** The open conversation. */
  target: string;
  getOwner: () => string | null;
  getTarget: () => string | null;
  /** Runs the action on one message. Each attempt to forward has its own id. */
  run: (id: string, action: SelectionAction, options: { attempt: string | null }) => Promise<unknown>;
  /** Called after each message that is done and no longer selected. */
  onDone?: (id: string) => void;
}

/** The failure that ended a batch. */
export class BatchError extends Error {
  constructor(
    cause: unknown,
    /** The messages that were done before the failure. */
    readonly processed: readonly string[],
  ) {
    super(messageOf(cause), { cause });
  }

  /** Whether the failed message may have been forwarded nevertheless. */
  get isUncertainForward(): boolean {
    return this.cause instanceof UncertainForward;
  }
}

const mostMessages = 100;
const longestId = 100;

/** Statuses with which the server has certainly not forwarded the message. */
const refusals = [400, 401, 403, 404, 415, 422];

export function createMessageSelection({ journal }: { journal?: ForwardAttemptStore | null } = {}) {
  const selected = new Set<string>();
  /** By context: the messages whose last forward has no known outcome. */
  const uncertain = new Map<string, Set<string>>();
  /** By context: the open attempts that the last look into the journal has found, by message. */
  const observed = new Map<string, Map<string, string>>();
  let context: string | null = null;
  let isRunning = false;

  const contextOf = (owner: string, conversation: string) => JSON.stringify([owner, conversation]);

  function uncertainIn(place: string): Set<string> {
    const ids = uncertain.get(place) ?? new Set();
    uncertain.set(place, ids);
    return ids;
  }

  async function prepareForward(owner: string, conversation: string): Promise<void> {
    if (!journal) return;
    const place = contextOf(owner, conversation);
    const found = new Map<string, string>();
    await Promise.all(
      [...selected].map(async (id) => {
        const pending = await journal.inspect(owner, conversation, id);
        if (pending) found.set(id, pending.attempt);
      }),
    );
    observed.set(place, found);
    for (const id of found.keys()) uncertainIn(place).add(id);
  }

  async function forward(id: string, { owner, target, run }: BatchOptions, isHere: () => boolean): Promise<void> {
    const attempt = (await journal?.begin(owner, target, id)) ?? null;
    const settle = async () => {
      if (attempt !== null) await journal?.settle(owner, target, id, attempt);
    };
    if (!isHere()) {
      await settle();
      throw new Error("Переписка изменилась. Отправка остановлена.");
    }
    try {
      await run(id, "forward", { attempt });
    } catch (error) {
      if (!refusals.includes(statusOf(error))) {
        uncertainIn(contextOf(owner, target)).add(id);
        throw new UncertainForward(messageOf(error), { cause: error });
      }
      // if this fails, the user only has to confirm one unnecessary check
      await settle().catch(unheard);
      throw error;
    }
    await settle();
  }

  return {
    /** Sets the conversation on the screen. */
    reset(owner: string, conversation: string): void {
      const next = contextOf(owner, conversation);
      if (next !== context) selected.clear();
      context = next;
    },

    /** Returns whether the message is selected now. */
    toggle(id: unknown): boolean {
      if (typeof id !== "string" || id === "" || id.length > longestId || selected.delete(id)) return false;
      if (selected.size >= mostMessages) throw new Error(`Выберите не больше ${mostMessages} сообщений`);
      selected.add(id);
      return true;
    },
    has: (id: string): boolean => selected.has(id),
    ids: (): string[] => [...selected],
    clear: (): void => selected.clear(),
    isRunning: (): boolean => isRunning,

    /** Looks up which selected messages have an earlier forward with an unknown outcome. */
    prepareForward,

    uncertainForwardIds(): string[] {
      const ids = uncertain.get(context ?? "");
      return [...selected].filter((id) => ids?.has(id));
    },

    /** Allows the selected messages to be forwarded again, after the user has checked the receiving conversation. */
    async confirmForwardReview(): Promise<void> {
      const place = context ?? "";
      const [owner = "", conversation = ""] = context ? (JSON.parse(context) as string[]) : [];
      const attempts = observed.get(place);
      for (const id of [...selected]) {
        const attempt = attempts?.get(id);
        if (attempt !== undefined) await journal?.reviewed(owner, conversation, id, attempt);
        // after a failure, a second press continues with the next message
        attempts?.delete(id);
        uncertain.get(place)?.delete(id);
      }
    },

    /** Goes through the selected messages, one after another. Fails with a `BatchError`. */
    async apply(action: SelectionAction, options: BatchOptions): Promise<string[]> {
      const { owner, target, getOwner, getTarget, run, onDone } = options;
      const ids = [...selected];
      const place = context;
      const processed: string[] = [];
      const isHere = () => getOwner() === owner && getTarget() === target;
      if (isRunning) throw new BatchError(new Error("Предыдущее действие ещё выполняется."), processed);
      isRunning = true;
      try {
        if (action === "forward") {
          await prepareForward(owner, target);
          if (ids.some((id) => uncertainIn(contextOf(owner, target)).has(id)))
            throw new UncertainForward(
              "Сначала проверьте переписку получателя: результат прошлой пересылки не подтверждён.",
            );
        }
        for (const id of ids) {
          if (!isHere()) throw new Error("Переписка изменилась. Остальные сообщения не обработаны.");
          if (action === "forward") await forward(id, options, isHere);
          else await run(id, action, { attempt: null });
          processed.push(id);
          if (context !== place) continue;
          selected.delete(id);
          onDone?.(id);
        }
        return processed;
      } catch (error) {
        throw new BatchError(error, processed);
      } finally {
        isRunning = false;
      }
    },
  };
}

export type MessageSelection = ReturnType<typeof createMessageSelection>;
