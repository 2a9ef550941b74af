import { loadFirst } from "../frame/list-page";
import { unheard } from "../kit/faults";
import { html } from "../kit/html";
import { messageOf, statusOf } from "../kit/records";
import { claimDeviceOfForm } from "../store/device-claim";
import * as offlineStore from "../store/offline-store";
import { type BeautyPage, startBeautyPage } from "./beauty-page";
import { stockScreen } from "./stock-cards";
import { bindMovementForm, type MovementForm } from "./stock-movement";
import { readStock, type Stock } from "./stock-records";
import { leadBack } from "./way-back";

/** The goods and materials of an organisation: what there is in its common store, and what comes and goes by hand. */

const business = new URLSearchParams(location.search).get("business") ?? "";

async function start(page: BeautyPage): Promise<() => Promise<void>> {
  if (!business) throw new Error("Выберите организацию");
  const { api, owner, content, life } = page;
  const post = (path: string, body: object) => api(`beauty-business/${path}`, { ...body, business }, owner);
  let movement: MovementForm | undefined;
  let isShown = false;

  /** Fills a new form with what the device has kept of it, and sends a movement that still waits. */
  async function openMovement(form: HTMLFormElement): Promise<void> {
    movement = bindMovementForm(form, {
      owner,
      business,
      tell: page.status,
      send: (body) => post("stock-move", body),
      onSentElsewhere: () => void stock.refresh().catch(unheard),
    });
    try {
      await claimDeviceOfForm(offlineStore, owner, () => form.isConnected);
      await movement.restore();
      await retryPendingMovement();
    } catch (error) {
      page.status(messageOf(error), true);
    }
  }

  function showStock(stock: Stock): void {
    isShown = true;
    page.draw(stockScreen(stock), business);
    const form = content.querySelector<HTMLFormElement>("#move");
    if (form && form !== movement?.form) void openMovement(form);
  }

  const stock = page.list<Stock>({
    path: () => `beauty-business/stock?${new URLSearchParams({ business })}`,
    read: readStock,
    show: showStock,
  });

  /** Somebody who was removed from the organisation no longer sees its stock. */
  async function refreshStock(): Promise<void> {
    try {
      await stock.refresh();
    } catch (error) {
      if (isShown && statusOf(error) === 403)
        page.draw(html`<div class="empty" role="alert"><h2>${messageOf(error)}</h2></div>`);
      throw error;
    }
  }

  /** A movement without an answer goes again by itself whenever there may be a way to the server. */
  async function retryPendingMovement(): Promise<void> {
    const current = movement;
    if (!current?.isWaiting || !navigator.onLine) return;
    await page.submit(current.form, async () => {
      page.status("Синхронизируем сохранённое движение…");
      return current.submit();
    });
  }
  life.listen(window, ["online", "quilba-online"], retryPendingMovement);
  life.listen(document, "visibilitychange", () => !document.hidden && retryPendingMovement());

  const permit = (item: string, allow_negative: boolean) =>
    stock.change(
      (old) => ({ ...old, items: old.items.map((one) => (one.id === item ? { ...one, allow_negative } : one)) }),
      () => post("stock-settings", { item, allow_negative }),
    );

  page.forms({
    async item({ fields, requestId }) {
      await post("stock-item", { ...fields, allow_negative: "allow_negative" in fields, requestId });
      return "Позиция добавлена с нулевым остатком";
    },
    move: async () => movement?.submit(),
  });
  page.buttons({ allow: (item) => permit(item, true), forbid: (item) => permit(item, false) });

  await loadFirst(page, refreshStock, () => isShown);
  return refreshStock;
}

const cabinet = "/beauty-business.html";
startBeautyPage({ back: cabinet, start });
leadBack(cabinet);
