import type { App } from "../app/app";
import { needOwner } from "../app/need-owner";
import { openLoadedPanel } from "../forms/loaded-panel";
import { announce } from "../kit/announce";
import { elementOf, html } from "../kit/html";
import { seemsOnline } from "../offline/connectivity";
import { type ChatEvent, isChatEvent } from "./chat-event-records";
import { chatEventCard } from "./chat-event-ui";
import { readCards } from "./read-cards";

const readEvents = readCards("chat-events", isChatEvent);

function readEvent(reply: unknown) {
  if (!isChatEvent(reply)) throw new Error("Мероприятие недоступно.");
  return reply;
}

/** Opens an event of a conversation from the calendar. */
export function openSection(app: App) {
  const isThere = () => app.state.route === "calendar";
  const changed = () => announce(window, "quilba-calendar-changed");

  /** Takes the address of the conversation from the button: without a network the device finds the event by it. */
  async function openCalendarChatEvent(id: string, { dataset }: HTMLButtonElement): Promise<void> {
    const owner = needOwner(app);
    const address = { scope: dataset.scope === "group" ? "group" : "chat", target: dataset.target ?? "" } as const;
    const readNow = async () => {
      const api = (path: string) => app.api(path, undefined, owner, { serverFirst: true });
      return readEvent((await readEvents(api, address, [id])).find((event) => event.id === id));
    };
    const opened = await openLoadedPanel(app, { title: "Мероприятие", owner, isThere }, readNow).catch(
      (error: unknown) => {
        // the event may have been deleted, so the calendar reads its list again
        changed();
        throw error;
      },
    );
    if (!opened) return;
    const { panel, data } = opened;
    const change = async (body: object) => readEvent(await app.api("chat-events", { ...body, id }, owner));
    let isAnswerable = false;
    function drawEvent(event: ChatEvent): void {
      isAnswerable = seemsOnline();
      panel.root.replaceChildren(
        chatEventCard(event, {
          respond: (_, status) => change({ action: "respond", status }),
          cancel: () => change({ action: "cancel" }),
          canCancel: event.owner === owner,
          isCurrent: panel.isCurrent,
          online: isAnswerable,
        }),
        elementOf(
          html`<div class="dialog-actions"><button class="secondary" type="button" data-close>Закрыть</button></div>`,
        ),
      );
    }
    drawEvent(data);
    // with the network back, the event gets its buttons for answering. A weak network comes back several times: another
    // card in the place of one with buttons would lose what was pressed there
    panel.life.listen(window, "quilba-online", async () => {
      if (isAnswerable) return;
      const event = await readNow().catch(() => data);
      if (panel.isCurrent() && !isAnswerable) drawEvent(event);
    });
    // a declined event leaves the calendar as soon as the panel is closed
    panel.life.own(() => {
      if (isThere() && app.getOwner() === owner) changed();
    });
  }

  return { actions: { calendarChatEvent: openCalendarChatEvent } };
}
