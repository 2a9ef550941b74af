/*
 * Checks what a server list shows when copies, server answers and the user's own changes arrive in
 * different orders. The api here leaves each request open as an entry in `questions`, so a test
 * decides when a reply comes and whether it is a copy. Changes go through `like`, and `shown`
 * reads the outcome from the last call of `show`.
 */
import { expect, test, vi } from "vitest";
import type { Api } from "../app/app";
import { createOwnChanges, createServerList, type OwnChanges } from "./server-list";

interface Row {
  id: string;
  liked: boolean;
}

/** Each question waits until the test answers it. */
function openList(own?: OwnChanges<Row[]>) {
  const questions: { serverFirst?: boolean; answer(liked: string[], isCopy?: boolean): Promise<void> }[] = [];
  const show = vi.fn();
  const api: Api = (_path, _body, _owner, options = {}) =>
    new Promise((resolve) => {
      questions.push({
        ...options,
        async answer(liked, isCopy = false) {
          // The list looks at its copy flag once the request settles, so this has to come before
          // resolve.
          if (isCopy) options.onCopy?.();
          resolve(["a", "b"].map((id) => ({ id, liked: liked.includes(id) })));
          // The list goes on in microtasks after the reply; these turns let it call show before
          // the test looks.
          await Promise.resolve();
          await Promise.resolve();
        },
      });
    });
  const list = createServerList<Row[]>({
    api,
    owner: "anna",
    path: () => "posts",
    show,
    isCurrent: () => true,
    own,
    read: (reply) => reply as Row[],
  });
  // Sets the flag instead of toggling it, so applying the change to rows that already have it does
  // no harm.
  const like = (id: string, write: () => Promise<unknown>, liked = true) =>
    list.change((rows) => rows.map((row) => (row.id === id ? { ...row, liked } : row)), write);
  const shown = () => {
    const rows: Row[] = show.mock.lastCall?.[0] ?? [];
    return rows.filter(({ liked }) => liked).map(({ id }) => id);
  };
  return { list, questions, like, shown };
}

test("the copy stands there until the answer comes, and never takes its place", async () => {
  const { list, questions, shown } = openList();
  void list.refresh();
  await questions[0]?.answer(["a"], true);
  expect(shown()).toEqual(["a"]);
  await vi.waitFor(() => expect(questions[1]?.serverFirst).toBe(true));
  await questions[1]?.answer(["b"]);
  expect(shown()).toEqual(["b"]);

  void list.refresh();
  expect(questions[2]?.serverFirst).toBe(true);
  // The server has already answered for this path, so a later copy is dropped.
  await questions[2]?.answer(["a"], true);
  expect(shown()).toEqual(["b"]);
});

test("a change is seen at once, and no answer from before it takes it back", async () => {
  const { list, questions, like, shown } = openList();
  void list.refresh();
  await questions[0]?.answer([]);
  // Read 2 begins before the like, which gets doneAfter 2 when it is confirmed. Answer 2 therefore
  // still has the change laid over it, while answer 3 drops the change and shows the bare rows.
  void list.refresh();
  let confirm = () => {};
  const written = like(
    "a",
    () =>
      new Promise<void>((resolve) => {
        confirm = resolve;
      }),
  );
  expect(shown()).toEqual(["a"]);
  confirm();
  await written;
  await questions[1]?.answer([]);
  expect(shown()).toEqual(["a"]);
  // this one was asked for after it: somebody has taken it back elsewhere
  void list.refresh();
  await questions[2]?.answer([]);
  expect(shown()).toEqual([]);
});

test("what the server refuses goes back, and nothing else with it", async () => {
  const { list, questions, like, shown } = openList();
  void list.refresh();
  await questions[0]?.answer([]);
  let refuse = (_: Error) => {};
  const refused = like(
    "a",
    () =>
      new Promise((_, reject) => {
        refuse = reject;
      }),
  );
  // Refusing "a" later takes out that change alone; "b" is applied again to the rows last read.
  await like("b", async () => undefined);
  expect(shown()).toEqual(["a", "b"]);
  refuse(new Error("Публикация недоступна."));
  await expect(refused).rejects.toThrow("недоступна");
  expect(shown()).toEqual(["b"]);
});

test("what is on its way when another screen opens holds there, and its outcome is asked for", async () => {
  const own = createOwnChanges<Row[]>();
  const [first, next] = [openList(own), openList(own)];
  void first.list.refresh();
  await first.questions[0]?.answer([]);
  let confirm = () => {};
  const written = first.like(
    "a",
    () =>
      new Promise<void>((resolve) => {
        confirm = resolve;
      }),
  );
  // This list has no rows yet, so it also watches the other list's open write and reads again once
  // that settles.
  void next.list.refresh();
  await next.questions[0]?.answer([]);
  expect(next.shown()).toEqual(["a"]);
  confirm();
  await written;
  await vi.waitFor(() => expect(next.questions[1]?.serverFirst).toBe(true));
  // The change alone would show "a"; "b" proves that the second answer was taken.
  await next.questions[1]?.answer(["a", "b"]);
  expect(next.shown()).toEqual(["a", "b"]);
});
