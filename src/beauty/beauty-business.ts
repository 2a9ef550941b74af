/*
 * Draws one of two screens into the same content: the list of organisations with the invitations,
 * or the organisation whose id stands in `place`. `place` runs ahead of the screen: `openPlace`
 * sets it, `loadPlace` reads the data, and `showScreen` draws the result only if it still belongs
 * to `place`. The open id is also kept as the state of the history entry, so Back, Forward and a
 * reload find their screen again. Form and button handlers post a change and don't touch the
 * markup themselves.
 */
import type { Api } from "../app/app";
import { loadFirst } from "../frame/list-page";
import { ask, wordsOf } from "../kit/dialogs";
import { orElse, unheard } from "../kit/faults";
import { date } from "../kit/formats";
import type { Markup } from "../kit/html";
import { isRecord, messageOf, statusOf, textOf } from "../kit/records";
import { type BeautyPage, startBeautyPage } from "./beauty-page";
import { organisation, overview } from "./organisation-cards";
import { readDetails, readOrganisations } from "./organisation-records";
import { bindNewServiceRoom, openServiceRoom, roomRequest } from "./service-room-ui";

/** The cabinet in which somebody founds beauty organisations and takes part in them. */

/** A question that names more visits than this is no longer read. */
const mostNamed = 3;

interface Screen {
  /** The organisation that is open; empty on the list of all. */
  place: string;
  markup: Markup;
}

/** The history entry names the open organisation: Back leads from it to the list, and from the stock page to it. */
const placeInHistory = () => textOf(history.state);

async function start(page: BeautyPage): Promise<() => Promise<void>> {
  const { api, owner, content, guarded } = page;
  /** The organisation that is wanted; empty for the list. `shown` follows once its data is there. */
  let place = placeInHistory();
  let shown: Screen | undefined;
  /** The screens that were read before: on return they are there at once, and then read again. */
  const seen = new Map<string, Screen>();
  // Belongs to one form element. `bindRooms` compares by identity, so a redraw that keeps the form
  // isn't bound twice, while a new form gets a new binding.
  let rooms: ReturnType<typeof bindNewServiceRoom> | undefined;

  const post = (path: string, body: object) => api(`beauty-business/${path}`, body, owner);
  const request = roomRequest(page, "beauty-business");

  function bindRooms(business: string): void {
    const form = content.querySelector<HTMLFormElement>("#businessService");
    if (form && form !== rooms?.form) rooms = bindNewServiceRoom(form, business, request);
    // the same form stands there still, but the organisation may have other branches now
    else if (form && !rooms?.ready()) void rooms?.reload();
  }

  function showScreen(screen: Screen): void {
    // The reader may have moved on while the answer was on its way; drawing it would bring back
    // the screen that was left.
    if (screen.place !== place) return;
    // The entry is added only once there is something to show, so a failed opening leaves none. A
    // redraw, or an arrival by Back, finds the id there already and adds no second one.
    if (place && place !== placeInHistory()) history.pushState(place, "");
    const isNew = shown?.place !== place;
    shown = screen;
    seen.set(place, screen);
    const main = content.parentElement as HTMLElement;
    main.className = place ? "organisation" : "organisations";
    page.draw(screen.markup, place);
    // A repeated reading of the same place keeps the scroll position.
    if (isNew) main.scrollTop = 0;
    bindRooms(place);
  }

  /** What becomes of the visits of somebody who has to go. */
  async function findVisits(business: string, peer: string): Promise<string> {
    const reply = await api(`beauty-business/details?${new URLSearchParams({ business })}`, undefined, owner);
    const member = readDetails(business, reply).members.find((one) => one.peer === peer);
    const visits = member?.visits ?? [];
    if (visits.length === 0) return "Предстоящих записей к нему нет.";
    // With five visits this is 2: three dates are named and "и ещё 2" follows. With three or fewer
    // it is zero or negative, and the ending is left out.
    const more = visits.length - mostNamed;
    const named = visits.slice(0, mostNamed).map(date).join("; ");
    return `К нему записаны клиенты: ${named}${more > 0 ? ` и ещё ${more}` : ""}. Эти визиты останутся в журнале: решите, кто их проведёт, или отмените их.`;
  }

  // `wanted` is the value of `path` below, an organisation id and not an address; empty asks for
  // the list. It is returned with the markup so that `showScreen` can tell whose answer this is.
  const readScreen: Api = async (wanted, _, account, options) => {
    const readPart = (path: string) => api(`beauty-business/${path}`, undefined, account, options);
    if (wanted) {
      const details = await readPart(`details?${new URLSearchParams({ business: wanted })}`);
      return { place: wanted, markup: organisation(readDetails(wanted, details)) };
    }
    // If either request fails, the whole reading fails, so the list is not drawn without its
    // invitations.
    const [organisations, invitations] = await Promise.all([readPart("list"), readPart("invitations")]);
    return { place: wanted, markup: overview(readOrganisations(organisations), readOrganisations(invitations)) };
  };
  const screens = page.list<Screen>({
    api: readScreen,
    path: () => place,
    read: (screen) => screen as Screen,
    show: showScreen,
  });

  /** Back to the list of all organisations. */
  async function showAll(): Promise<void> {
    // `history.back()` takes effect later. By the time `popstate` arrives, `openPlace` has already
    // emptied `place`, so the listener below finds no difference and doesn't open the list twice.
    if (placeInHistory()) history.back();
    await openPlace("");
  }

  async function loadPlace(): Promise<void> {
    const wanted = place;
    try {
      await screens.refresh();
    } catch (error) {
      // The failure concerns a place that was left meanwhile, so it is dropped.
      if (place !== wanted) return;
      // A 403 for an organisation leads back to the list. After any other failure `place` names
      // the drawn screen again, or the list if nothing was drawn yet. Both ways the error is still
      // thrown to the caller.
      if (wanted && statusOf(error) === 403) {
        // Otherwise `openPlace` would go on showing the remembered screen.
        seen.delete(wanted);
        await showAll().catch(unheard);
        page.status(messageOf(error), true);
      } else place = shown?.place ?? "";
      throw error;
    }
  }

  async function openPlace(to: string): Promise<void> {
    place = to;
    const known = seen.get(to);
    if (known) showScreen(known);
    await loadPlace();
  }

  page.forms({
    async create({ fields, requestId }) {
      const made = await post("create", { ...fields, requestId });
      // the new organisation opens with the reading that follows every form
      if (isRecord(made)) place = textOf(made.id);
      return "Сохранено";
    },
    async branch({ form, fields, requestId }) {
      await post("branch", { ...fields, business: form.dataset.business, requestId });
      return "Сохранено";
    },
    async businessService({ form, fields, requestId }) {
      // Also refuses when no rooms were bound at all. The reload lets a later attempt succeed.
      if (!rooms?.ready()) {
        void rooms?.reload();
        throw new Error("Дождитесь загрузки кабинетов выбранного филиала");
      }
      const [price, duration] = [Number(fields.price), Number(fields.duration)];
      // Here the request id becomes the id of the service itself.
      await post("service", { ...fields, price, duration, id: requestId, business: form.dataset.business });
      return "Сохранено";
    },
    async invite({ form, fields }) {
      await post("invite", { ...fields, business: form.dataset.business });
      return "Сохранено";
    },
  });

  page.buttons({
    open: openPlace,
    all: showAll,
    accept: (business) => post("respond", { business, accept: true }),
    async leave(business, button) {
      const isSure = await ask({
        title: "Отклонить приглашение или выйти из организации?",
        about: wordsOf(button),
        text: "Вернуться можно будет только по новому приглашению.",
        yes: place ? "Выйти" : "Отклонить",
        isHarmful: true,
      });
      if (!isSure) return;
      await post("respond", { business, accept: false });
      // On the list `place` is empty, so declining an invitation stays there; leaving the open
      // organisation has to close its screen.
      if (place === business) await showAll();
    },
    // The visits are looked up while the question already stands, and a failed lookup becomes a
    // text of its own, so it doesn't prevent an answer.
    async revoke(peer, button) {
      const { business = "" } = button.dataset;
      const isSure = await ask({
        title: "Отозвать доступ сотрудника?",
        about: wordsOf(button),
        text: "Организация станет ему недоступна, а его услуги в ней пропадут из каталога.",
        yes: "Отозвать доступ",
        isHarmful: true,
        finding: {
          waiting: "Проверяем записи к нему…",
          text: findVisits(business, peer).catch(orElse("Записи к нему не проверены: посмотрите их в журнале.")),
        },
      });
      if (isSure) await post("revoke", { business, peer });
    },
    async roomIn(business, button) {
      await openServiceRoom({
        request,
        business,
        service: button.dataset.service ?? "",
        title: button.dataset.title,
        // Asks `shown`, not `place`: what counts is the organisation on the screen, not one still
        // loading.
        isCurrent: () => shown?.place === business,
        onSaved: () => guarded(async () => "Кабинет услуги сохранён"),
        onFailed: (text) => page.status(text, true),
      });
    },
  });

  // Taken before the next line replaces it; on the list, Back still goes where it led before.
  const toOtherPage = window.quilbaBack;
  window.quilbaBack = async () => (placeInHistory() ? history.back() : toOtherPage?.());
  document.querySelector(".top > [data-icon=back]")?.addEventListener("click", (event) => {
    if (!placeInHistory()) return;
    // Inside an organisation the arrow must not follow its link; on the list the early return lets
    // it.
    event.preventDefault();
    history.back();
  });
  window.addEventListener("popstate", () => {
    if (placeInHistory() !== place) void guarded(() => openPlace(placeInHistory()));
  });

  await loadFirst(page, loadPlace, () => shown !== undefined);
  return loadPlace;
}

startBeautyPage({ back: "/beauty.html", start });
