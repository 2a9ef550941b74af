import type { Api } from "../app/app";
import { drawFields, emptyFields } from "../forms/form-fields";
import { foldForm } from "../forms/kept-content";
import { showListFailure } from "../forms/list-failure";
import { hasEditedForm } from "../kit/edited-forms";
import { unheard } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { patchList } from "../kit/keyed-list";
import { localDay } from "../kit/local-time";
import { recordsOf, textOf } from "../kit/records";
import { sameData } from "../kit/same-data";
import { loadingText } from "../kit/screen-parts";
import { serverNow } from "../kit/server-time";
import { createBeautyFormBinding } from "./beauty-form-binding";
import { type BeautyPage, changeAddress, startBeautyPage } from "./beauty-page";
import { type CrmOnlineVisit, readDetails, readState } from "./crm-records";
import { bindRecordActions, isOwnChange } from "./crm-save";
import { type CrmPage, type CrmSection, sections } from "./crm-sections";
import { type CrmPlace, type CrmReplies, createView, emptyReplies } from "./crm-view";
import { fieldsOfPayload } from "./record-fields";

/** The back office of a salon: which organisation, branch, month and section stand on the screen, and with what data. */

interface Organisation {
  id: string;
  title: string;
}

const dateCheckMs = 600_000;
const thisMonth = (): string => new Date().toISOString().slice(0, 7);

const byId = <Kind extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as Kind;
const choosers = {
  business: byId<HTMLSelectElement>("business"),
  branch: byId<HTMLSelectElement>("branch"),
  month: byId<HTMLInputElement>("month"),
};

/** The organisations that the reader owns or manages. Masters have a page of their own. */
const readOrganisations = (reply: unknown): Organisation[] =>
  recordsOf(reply)
    .filter(({ role }) => role === "owner" || role === "manager")
    .map(({ id, title }) => ({ id: textOf(id), title: textOf(title) }));

/** `read`, which remembers its last result: an unchanged reply gives the same object, so nothing is drawn again. */
function recall<Result>(read: (reply: unknown) => Result): (reply: unknown) => Result {
  let last: { reply: unknown; result: Result } | undefined;
  return (reply) => {
    if (!last || last.reply !== reply) last = { reply, result: read(reply) };
    return last.result;
  };
}

const founding: Markup = html`<section class="card"><h2>Создайте свой бизнес</h2>
  <p>Одна организация может объединять несколько салонов, студий или клиник.</p>
  <form id="create-org" data-once><label>Название<input name="title" required maxlength="120" autocomplete="off"></label><button type="submit">Создать организацию</button></form>
  <a class="text-button" href="/beauty-business.html">Мои организации и приглашения →</a></section>`;

const isMonth = (text: string): boolean => /^\d{4}-(0[1-9]|1[0-2])$/.test(text);

const option = (id: string, title: string) => html`<option value="${id}">${title}</option>`;

const formOf = (record: string) => `form[data-record="${CSS.escape(record)}"]`;

const shownSections = sections.filter(({ parts }) => parts.length > 0);
const findSection = (): CrmSection =>
  shownSections.find(({ id }) => id === location.hash.slice(1)) ?? (shownSections[0] as CrmSection);

async function start(base: BeautyPage): Promise<() => Promise<void>> {
  const { content, api, owner, guarded } = base;
  const address = new URLSearchParams(location.search);
  let organisations: readonly Organisation[] = [];
  /** The place that the choosers name. `view` follows once its data has been read. */
  let chosen: CrmPlace = { business: "", branch: "", month: thisMonth() };
  /** The page goes on to the next month by itself, unless somebody has chosen one. */
  let isThisMonth = true;
  let drawnOn = localDay();
  let drawnAt = serverNow();
  let view = createView(emptyReplies(chosen), null);
  /** The id of the record whose form is open for a change. */
  let editing: string | null = null;

  const page: CrmPage = { ...base, getView: () => view };
  const formDrafts = createBeautyFormBinding({ owner, find: (id) => view.find(id) });

  function bindForms(): void {
    const { business, branch } = view.place;
    for (const form of content.querySelectorAll<HTMLFormElement>("form[data-kind]")) {
      const record = view.find(form.dataset.record);
      const binding = formDrafts.forForm(form);
      const prior = binding?.context.prior;
      if (binding && record && prior && record.version > prior.version && isOwnChange(form, record))
        void binding.follow(record).catch(unheard);
      if (binding && !form.inert && binding.hasArrived()) {
        void binding.confirmed().catch(unheard);
        emptyFields(form);
        foldForm(form);
        page.status("Сохранено на сервере");
      }
      if (binding) continue;
      if (record) {
        const fields = fieldsOfPayload(record.payload);
        // a colleague who has left is no longer offered, but stays in the records that name him
        for (const select of form.querySelectorAll("select")) {
          const value = fields[select.name];
          if (typeof value === "string" && value && [...select.options].every((one) => one.value !== value))
            select.add(new Option(view.name(value), value));
        }
        drawFields(form, fields);
      }
      formDrafts.bind(form, { business, branch, prior: record ? structuredClone(record) : null });
    }
  }

  function drawSection(): void {
    drawnOn = localDay();
    drawnAt = serverNow();
    const section = findSection();
    const link = ({ id, title, icon }: CrmSection) =>
      html`<a href="#${id}" data-icon="${icon}"${id === section.id && html` aria-current="page"`}>${title}</a>`;
    const nav = byId("nav");
    if (patchList(nav, shownSections, "href", ({ id }) => `#${id}`, link)) {
      const current = nav.querySelector<HTMLElement>("[aria-current]");
      if (current) nav.scrollLeft = current.offsetLeft - 12;
    }
    byId("title").textContent = section.title;
    const { business, branch } = view.place;
    const isFounding = !business && !section.isPublic;
    page.draw(isFounding ? founding : html`${section.parts.map(({ draw }) => draw(view))}`, `${business} ${branch}`);
    bindForms();
  }

  /** Closes the form of a record. Its draft stays, and comes back when the record is opened again. */
  function endEditing(): void {
    const form = editing && content.querySelector<HTMLFormElement>(formOf(editing));
    editing = null;
    // a form that is being sent still needs its fields
    if (!form || form.inert) return;
    void formDrafts.forForm(form)?.flush();
    emptyFields(form);
  }

  function editRecord(id: string | null): void {
    // pressed once more, the button leads back to the open form: what was typed there stays
    if (id !== editing) endEditing();
    editing = id;
    view = createView(view, editing);
    drawSection();
    const form = id && content.querySelector(formOf(id));
    const fold = form ? form.closest("details") : null;
    if (!form || !fold) return;
    fold.open = true;
    form.scrollIntoView({ block: "center" });
    fold.querySelector("summary")?.focus({ preventScroll: true });
  }

  /** The journal of a whole month opens where today begins. */
  function showToday(): void {
    const today = content.querySelector('[aria-current="date"]');
    if (today && today.getBoundingClientRect().top > innerHeight / 2) today.scrollIntoView({ block: "center" });
  }

  /** Fills the choosers, and lets them name the place. */
  function showPlace(): void {
    const { business, branch, month } = chosen;
    const { branches } = view.details;
    fill(choosers.business, html`${organisations.map(({ id, title }) => option(id, title))}`);
    fill(
      choosers.branch,
      html`${option("", "Все объекты")}${branches.map(({ id, title, address }) => option(id, `${title} · ${address}`))}`,
    );
    Object.assign(choosers.business, { value: business });
    Object.assign(choosers.branch, { value: branch });
    choosers.month.value = month;
  }

  function rememberPlace(): void {
    const { business, branch } = chosen;
    changeAddress({ business, branch });
  }

  const [detailsOf, stateOf] = [recall(readDetails), recall(readState)];
  /** Reads everything that a place shows in one go, so that its parts fit together. */
  const readPlace: Api = async (path, _, account, options) => {
    const place: CrmPlace = JSON.parse(path);
    const { business, branch, month } = place;
    const readReply = (path: string, query: Record<string, string>) =>
      api(`${path}?${new URLSearchParams(query)}`, undefined, account, options);
    const [details, state, loyalty, materials, documents] = await Promise.all([
      readReply("beauty-business/details", { business }),
      readReply("beauty-crm/state", { business, branch, month }),
      readReply("beauty-crm/loyalty", { business }),
      readReply("beauty-crm/materials", { business, branch }),
      readReply("beauty-crm/documents", { business, branch }),
    ]);
    return { place, details: detailsOf(details), state: stateOf(state), loyalty, materials, documents };
  };

  const placeData = page.list<CrmReplies>({
    api: readPlace,
    path: () => JSON.stringify(chosen),
    read: (reply) => reply as CrmReplies,
    show(replies) {
      const { place, details, state, loyalty, materials, documents } = replies;
      if (!sameData(place, chosen)) return;
      const isSame =
        sameData(place, view.place) &&
        details === view.details &&
        state === view.state &&
        loyalty === view.loyalty &&
        materials === view.materials &&
        documents === view.documents;
      if (isSame) return;
      const { editing: open } = view;
      view = createView(replies, editing);
      // the record was archived or moved to another month meanwhile: its form stays while it holds unsaved text
      if (open?.id === editing && !view.editing && hasEditedForm(content, formOf(open.id)))
        view = { ...view, editing: open };
      showPlace();
      drawSection();
    },
  });

  /** Locks the content while it belongs to another place than the choosers name. */
  function markLoading(): void {
    content.inert = view.place.business !== "" && !sameData(chosen, view.place);
  }

  /** Reads the chosen place. When that fails, the choosers name the place on the screen again. */
  async function refreshPlace(): Promise<void> {
    const wanted = chosen;
    if (!wanted.business) {
      view = createView(emptyReplies(wanted), null);
      showPlace();
      drawSection();
      return;
    }
    markLoading();
    try {
      await placeData.refresh();
    } catch (error) {
      if (wanted !== chosen) return;
      if (!view.place.business) {
        showPlace();
        showListFailure(content, error, () => guarded(reloadPage));
        return;
      }
      chosen = view.place;
      showPlace();
      rememberPlace();
      throw error;
    } finally {
      markLoading();
    }
  }

  async function choosePlace(place: Partial<CrmPlace>): Promise<void> {
    chosen = { ...chosen, ...place };
    if ("business" in place || "branch" in place) {
      endEditing();
      rememberPlace();
    }
    await refreshPlace();
  }

  /** The branch that the address names, unless it is gone. */
  async function findBranch(business: string): Promise<string> {
    const branch = address.get("branch") ?? "";
    if (!branch) return "";
    const { branches } = detailsOf(await api(`beauty-business/details?${new URLSearchParams({ business })}`));
    return branches.some(({ id }) => id === branch) ? branch : "";
  }

  const organisationList = page.list<Organisation[]>({
    path: () => "beauty-business/list",
    read: readOrganisations,
    show(next) {
      organisations = next;
    },
  });

  /** The page is left open for weeks: day and month change, and visits begin. */
  const hasBegun = ({ payload: { start } }: CrmOnlineVisit) => Number(start) > drawnAt && Number(start) <= serverNow();
  const isOutdated = () =>
    view.place.business !== "" && (localDay() !== drawnOn || view.state.onlineVisits.some(hasBegun));
  const isOtherMonth = () => isThisMonth && chosen.month !== thisMonth();

  async function reloadPage(): Promise<void> {
    if (isOutdated()) drawSection();
    if (isOtherMonth()) chosen = { ...chosen, month: thisMonth() };
    await organisationList.refresh();
    if (organisations.every(({ id }) => id !== chosen.business)) {
      const named = organisations.find(({ id }) => id === address.get("business")) ?? organisations[0];
      const business = named?.id ?? "";
      const branch = business && (await findBranch(business));
      // the month may have been chosen meanwhile
      chosen = { ...chosen, business, branch };
      endEditing();
    }
    await refreshPlace();
  }

  page.forms({
    async "create-org"({ fields, requestId }) {
      await api("beauty-business/create", { ...fields, requestId });
    },
  });
  bindRecordActions({
    page,
    formDrafts,
    edit: editRecord,
    applyChange(change) {
      // through the list: an older answer that is still on its way then can't undo the change
      void placeData.change(
        (replies) => ({ ...replies, state: change(replies.state) }),
        async () => undefined,
      );
    },
    turnTo(month) {
      // somebody may have chosen another month meanwhile
      if (!isMonth(month) || chosen.month !== view.place.month) return;
      isThisMonth = month === thisMonth();
      chosen = { ...chosen, month };
      choosers.month.value = month;
    },
  });
  for (const { parts } of sections) for (const { bind } of parts) bind?.(page);

  choosers.business.onchange = () => guarded(() => choosePlace({ business: choosers.business.value, branch: "" }));
  choosers.branch.onchange = () => guarded(() => choosePlace({ branch: choosers.branch.value }));
  choosers.month.onchange = () => {
    const month = choosers.month.value;
    // some browsers have only a text field for a month
    if (!isMonth(month)) choosers.month.value = view.place.month;
    else {
      isThisMonth = month === thisMonth();
      void guarded(() => choosePlace({ month }));
    }
  };
  // folding the form of a record ends the change of it
  const folded = ({ target }: Event) => {
    const isOpen = !(target instanceof HTMLDetailsElement) || target.open;
    if (editing && !isOpen && target.querySelector(formOf(editing))) editRecord(null);
  };
  page.life.listen(content, "toggle", folded, { capture: true });
  window.addEventListener("hashchange", () => {
    byId("main").scrollTop = 0;
    // the message belonged to the section that was left
    page.status("");
    // why nothing could be read stays on the screen until something was
    if (!byId("nav").firstElementChild) return;
    editRecord(null);
    showToday();
  });

  setInterval(() => {
    if (isOutdated() || isOtherMonth()) reloadPage().catch(unheard);
  }, dateCheckMs);

  showPlace();
  page.status(loadingText);
  await reloadPage().then(
    () => {
      page.status("");
      showToday();
    },
    (error: unknown) => {
      page.status("");
      showListFailure(content, error, () => guarded(reloadPage));
    },
  );
  return reloadPage;
}

startBeautyPage({ back: "/app#more", start });
