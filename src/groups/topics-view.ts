/*
 * Shows the pages of the topics panel one after another in a single root element. A press on a
 * place button or a finished `send` leads to `navigate`, which takes a ticket, lets `preparePage`
 * load and draw the page off the screen, and swaps the content only if that ticket is still the
 * newest. The page objects and the press handler share `shown`, `left` and `sending`: a page
 * compares itself with them to learn whether it may still speak or act. Each swap also ends the
 * lifetime of the page before.
 */
import { mayClose } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import { elementOf, html } from "../kit/html";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { isRecord, messageOf } from "../kit/records";
import { createTickets } from "../kit/ticket";
import type { TopicCall } from "./topic-access-transport";
import { topicListPage } from "./topic-list-page";
import { type DrawnPage, topicPage } from "./topic-page";
import { pressedPlace } from "./topic-place";
import { readTopicMessages, readTopics, type TopicPlace, type TopicsPage } from "./topic-records";

export interface TopicsViewOptions extends Pick<TopicsPage, "group" | "owner" | "api" | "change" | "notice"> {
  root: HTMLElement;
  scroller: HTMLElement;
  life: Lifetime;
  isCurrent: () => boolean;
  /** Called with the topics on the screen and the end of access to them: ms by the server's clock, or null. */
  onShown: (topics: string[], until: number | null) => void;
}

export interface TopicsView {
  /** Opens the list of topics, whatever is shown or still loading. */
  showList(): Promise<void>;
}

/**
 * A reply without a positive numeric `expiresAt` counts as endless, so that `Math.min` in
 * `preparePage` passes over it: one reply with 5000 and one with no end give 5000.
 */
function endOf(reply: unknown): number {
  const { expiresAt } = isRecord(reply) && isRecord(reply.access) ? reply.access : {};
  return typeof expiresAt === "number" && expiresAt > 0 ? expiresAt : Number.POSITIVE_INFINITY;
}

/** The pages of the topics panel. Only the page that was requested last is shown. */
export function mountTopics({
  root,
  scroller,
  life,
  group,
  owner,
  api,
  change,
  notice,
  isCurrent,
  onShown,
}: TopicsViewOptions): TopicsView {
  const tickets = createTickets();
  const status = elementOf(html`<p class="form-error error" role="status"></p>`);
  const isManager = group.owner === owner;
  let shown: TopicsPage | null = null;
  let pageLife = createLifetime();
  // The closure reads `pageLife` when it runs, so closing the panel ends the lifetime of whichever
  // page is shown then.
  life.own(() => pageLife.end());
  /** The page whose reader waits for another one. */
  let left: TopicsPage | null = null;
  /** The page that is sending something. */
  let sending: TopicsPage | null = null;

  const tellStatus = (text: string) => status.replaceChildren(text);

  function newPage(): TopicsPage {
    const page: TopicsPage = {
      group,
      owner,
      isManager,
      api,
      change,
      notice,
      // False while the page is being prepared, because `navigate` sets `shown` only when the
      // drawing is complete; until then `tell` and `send` do nothing.
      isCurrent: () => isCurrent() && shown === page,
      isRead: () => page.isCurrent() && left !== page,
      tell: (text) => page.isCurrent() && tellStatus(text),
      async send(work, next) {
        if (sending === page || !page.isCurrent()) return;
        sending = page;
        tellStatus("");
        const failure = await work().then(() => null, messageOf);
        if (sending === page) sending = null;
        // When the reader has moved on meanwhile, the result is neither told nor followed by a
        // navigation that would pull him off the new page.
        if (!page.isCurrent()) return;
        if (failure) return tellStatus(failure);
        await navigate(next).catch((error: unknown) => page.tell(messageOf(error)));
      },
    };
    return page;
  }

  async function preparePage(page: TopicsPage, place: TopicPlace): Promise<DrawnPage & { until: number }> {
    const { topic, parent } = place;
    let until = Number.POSITIVE_INFINITY;
    const ask: TopicCall = async (path) => {
      const reply = await api(path);
      until = Math.min(until, endOf(reply));
      return reply;
    };
    const readMessages = async (id?: string) => (id ? readTopicMessages(ask, group.id, id) : []);
    // all requests start together, which saves time on a slow line
    const [messages, materials] = [readMessages(topic), readMessages(parent)];
    // `topicPage` gets these promises only after the topics have come. A request that fails
    // earlier would count as an unhandled rejection; this handler prevents that, and whoever
    // awaits the promise still gets the error.
    for (const reading of [messages, materials]) reading.catch(unheard);
    const topics = await readTopics(ask, group.id);
    const drawn: DrawnPage = topic
      ? await topicPage(page, { topics, place: { ...place, topic }, messages, materials })
      : { parts: await topicListPage(page, topics), topics: [] };
    return { ...drawn, until };
  }

  /** Keeps the current page until the new one is complete. */
  async function navigate(place: TopicPlace): Promise<void> {
    if (!isCurrent()) return;
    const ticket = tickets.take();
    const page = newPage();
    const drawn = await preparePage(page, place).catch((error: unknown) => {
      // The failure of an overtaken navigation is swallowed: `drawn` is then undefined and the
      // next check returns.
      if (ticket.isCurrent()) throw error;
    });
    if (!drawn || !ticket.isCurrent() || !isCurrent()) return;
    // Read before `replaceChildren`, which removes the focused element and so loses the focus.
    const focused = root.contains(document.activeElement) ? document.activeElement : null;
    const isWriting = focused?.tagName === "TEXTAREA";
    shown = page;
    pageLife.end();
    pageLife = createLifetime();
    tellStatus("");
    root.replaceChildren(elementOf(html`<h3 class="unseen">${group.title}</h3>`), status, ...drawn.parts);
    onShown(drawn.topics, Number.isFinite(drawn.until) ? drawn.until : null);
    // the pressed button is gone; whoever was writing keeps the focus in the field
    if (focused) ((isWriting && root.querySelector("textarea")) || root).focus({ preventScroll: true });
    scroller.scrollTo(0, 0);
    drawn.start?.({ scroller, life: pageLife, isWriting });
  }

  root.onclick = async ({ target }) => {
    const { button, place } = pressedPlace(target) ?? {};
    if (!button || !place || button.ariaDisabled || (sending && sending === shown)) return;
    button.ariaDisabled = "true";
    if (await mayClose(root)) {
      left = shown;
      await navigate(place).catch((error: unknown) => isCurrent() && tellStatus(messageOf(error)));
      left = null;
    }
    button.ariaDisabled = null;
  };

  return {
    showList() {
      // With no page shown, an action that is still being sent can't report or navigate when it
      // ends, and so can't replace the list.
      shown = null;
      return navigate({});
    },
  };
}
