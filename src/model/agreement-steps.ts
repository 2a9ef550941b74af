/** A shared affair: who takes part in it, and how its tasks go on. */

export const agreementScenarios = ["family", "friends", "work", "beauty", "client", "master", "other"] as const;

export const taskStatuses = ["proposed", "accepted", "done", "refused"] as const;
export type TaskStatus = (typeof taskStatuses)[number];

/** The states that an assignee can give a task, and the state that each requires. */
export const taskSteps = {
  take: { from: "proposed", to: "accepted" },
  refuse: { from: "proposed", to: "refused" },
  done: { from: "accepted", to: "done" },
} as const satisfies Record<string, Record<"from" | "to", TaskStatus>>;
