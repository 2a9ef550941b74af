import { needOwner } from "../account/need-owner";
import { openLoadedPanel } from "../forms/loaded-panel";
import { elementOf, html } from "../kit/html";
import { seemsOnline } from "../offline/connectivity";
import type { App } from "../shell/app";
import { isChatEvent } from "./chat-event-records";
import { chatEventCard } from "./chat-event-ui";
import { readCards } from "./read-cards";

const readEvents = readCards("chat-events", isChatEvent);

function readEvent(reply: unknown) {
  if (!isChatEvent(reply)) throw new Error("Мероприятие недоступно.");
  return reply;
}

/** An event of a conversation as somebody opens it from his calendar. */
export function openSection(app: App) {
  const isThere = () => app.state.route === "calendar";

  /** With the address of its conversation: without a network the device knows the events by that. */
  async function openCalendarChatEvent(id: string, { dataset }: HTMLButtonElement): Promise<void> {
    const owner = needOwner(app);
    const address = { scope: dataset.scope === "group" ? "group" : "chat", target: dataset.target ?? "" } as const;
    const opened = await openLoadedPanel(app, { title: "Мероприятие", owner, isThere }, async () => {
      const events = await readEvents((path) => app.api(path, undefined, owner, { serverFirst: true }), address, [id]);
      return readEvent(events.find((event) => event.id === id));
    });
    if (!opened) return;
    const { panel, data: event } = opened;
    const change = async (body: object) => readEvent(await app.api("chat-events", { ...body, id }, owner));
    const close = elementOf(html`<button class="secondary" type="button">Закрыть</button>`);
    close.onclick = panel.close;
    panel.root.replaceChildren(
      chatEventCard(event, {
        respond: (_, status) => change({ action: "respond", status }),
        cancel: () => change({ action: "cancel" }),
        canCancel: event.owner === owner,
        isCurrent: panel.isCurrent,
        online: seemsOnline(),
      }),
      close,
    );
    // whoever doesn't go any more finds it gone, however he closes it
    panel.life.own(() => {
      if (isThere() && app.getOwner() === owner) window.dispatchEvent(new Event("quilba-calendar-changed"));
    });
  }

  return { actions: { calendarChatEvent: openCalendarChatEvent } };
}
