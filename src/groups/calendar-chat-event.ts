import { needOwner } from "../account/need-owner";
import { openLoadedPanel } from "../forms/loaded-panel";
import { elementOf, html } from "../kit/html";
import { seemsOnline } from "../offline/connectivity";
import type { App } from "../shell/app";
import { isChatEvent } from "./chat-event-records";
import { chatEventCard } from "./chat-event-ui";

function readEvent(reply: unknown) {
  if (!isChatEvent(reply)) throw new Error("Мероприятие недоступно.");
  return reply;
}

/** An event of a conversation as somebody opens it from his calendar. */
export function openSection(app: App) {
  const isThere = () => app.state.route === "calendar";

  async function openCalendarChatEvent(id: string): Promise<void> {
    const owner = needOwner(app);
    const path = `chat-events?${new URLSearchParams({ id })}`;
    const opened = await openLoadedPanel(app, { title: "Мероприятие", owner, isThere }, async () =>
      readEvent(await app.api(path, undefined, owner)),
    );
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
