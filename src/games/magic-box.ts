import { clearFieldError, FieldError, showFieldError } from "../forms/field-error";
import { reportFault } from "../kit/faults";
import { fill, html, type Markup } from "../kit/html";
import { localDay } from "../kit/local-time";
import { partsOf } from "../kit/parts";
import { isRecord } from "../kit/records";
import { readMagic } from "./magic-reading";

/**
 * «Zuru zer»: the fortune box. It works on the device and sends nothing. The last input stays in this browser until somebody
 * clears it, or signs out here.
 */

const storageKey = "quilba.magic.last.v1";
const names = ["birth", "question", "period", "from", "to"] as const;
type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const screen = html`
  <h1>Zuru zer · магическая шкатулка</h1>
  <p class="hint">Развлекательная символическая интерпретация, а не достоверный прогноз. Последние введённые данные сохраняются только в этом браузере на устройстве и не отправляются на сервер. На общем устройстве очистите их после использования.</p>
  <form id="magicForm" autocomplete="off" novalidate>
    <label>Вопрос для размышления<textarea name="question" maxlength="1200" rows="2" autocomplete="off" dir="auto" placeholder="О чём хотите подумать?"></textarea></label>
    <div class="date"><label>Дата рождения<input name="birth" inputmode="numeric" maxlength="10" autocomplete="off" placeholder="ДД.ММ.ГГГГ"></label><input type="date" max="9999-12-31" autocomplete="off" aria-label="Выбрать дату рождения в календаре"></div>
    <label>Период<select name="period" autocomplete="off"><option value="today">Сегодня</option><option value="month">Этот месяц</option><option value="custom">Выбранный период</option></select></label>
    <fieldset id="magicDates" class="halves" hidden disabled><label>С даты<input type="date" name="from" max="9999-12-31" autocomplete="off"></label><label>По дату<input type="date" name="to" max="9999-12-31" autocomplete="off"></label></fieldset>
    <button type="submit">Открыть шкатулку</button>
    <button id="magicToday" class="secondary" type="button">Гороскоп на сегодня</button><button id="magicMonth" class="secondary" type="button">Гороскоп на месяц</button>
    <button class="text-button" type="button">Забыть введённые данные</button>
  </form>
  <div id="magicReading" aria-live="polite"></div>`;

/** "31.01.2000", "31/01/2000" or "31012000" (an iPhone's number pad has no dot) as "2000-01-31"; other texts stay. */
const toIso = (text: string): string => text.replace(/^(\d{2})[./]?(\d{2})[./]?(\d{4})$/, "$3-$2-$1");
const toDisplay = (text: string): string => text.replace(/^(\d{4})-(\d{2})-(\d{2})$/, "$3.$2.$1");

function isCalendarDate(text: string): boolean {
  const ms = /^\d{4}-\d{2}-\d{2}$/.test(text) ? Date.parse(text) : Number.NaN;
  // 31 April would become 1 May
  return !Number.isNaN(ms) && new Date(ms).toISOString().startsWith(text);
}

export function renderMagic(root: HTMLElement, now: () => number = Date.now): void {
  fill(root, screen);
  const part = partsOf(root);
  const form = part<HTMLFormElement>("#magicForm");
  const fields = Object.fromEntries(names.map((name) => [name, form.elements.namedItem(name)])) as Record<
    (typeof names)[number],
    Field
  >;
  const picker = part<HTMLInputElement>(".date > [type=date]");
  const dates = part<HTMLFieldSetElement>("#magicDates");
  const reading = part("#magicReading");

  const typed = () => JSON.stringify(Object.fromEntries(names.map((name) => [name, fields[name].value])));
  /** What the fields held when they were last saved, restored or emptied. */
  let known = typed();

  /** Fits the date picker and the fields of a chosen period to the rest of the form. */
  function fitDates(): void {
    const birth = toIso(fields.birth.value);
    picker.value = isCalendarDate(birth) ? birth : "";
    dates.hidden = fields.period.value !== "custom";
    // a half-typed date that nobody sees would silently stop the form
    dates.disabled = dates.hidden;
  }

  function saveTyped(): void {
    const record = typed();
    // a field reports its change late, when it loses the focus: cleared text must not be saved again by that
    if (record === known) return;
    known = record;
    try {
      localStorage.setItem(storageKey, record);
    } catch {
      // the box works without a memory
    }
  }

  function restoreTyped(): void {
    try {
      const saved: unknown = JSON.parse(localStorage.getItem(storageKey) ?? "{}");
      for (const name of names) {
        const value = isRecord(saved) ? saved[name] : null;
        if (typeof value === "string") fields[name].value = value;
      }
    } catch (error) {
      reportFault(error);
      // the record is unreadable, or there is no storage: the form begins empty
    }
    if (!fields.period.value) fields.period.value = "today";
    known = typed();
    fitDates();
  }

  /** The period of the reading, as in "2026-12"; null when a date of a chosen period is missing. */
  function periodOf(mode: string, today: string): string | null {
    if (mode === "month") return today.slice(0, 7);
    if (mode !== "custom") return today;
    const [from, to] = [fields.from.value, fields.to.value];
    return from && to && from <= to ? `${from} — ${to}` : null;
  }

  function makeReading(mode: string): Markup {
    const birth = toIso(fields.birth.value);
    if (!isCalendarDate(birth)) throw new FieldError("Введите существующую дату в формате ДД.ММ.ГГГГ.", fields.birth);
    fields.birth.value = toDisplay(birth);
    saveTyped();
    const today = localDay(now());
    if (birth > today) throw new FieldError("Укажите корректную дату рождения не в будущем.", fields.birth);
    const period = periodOf(mode, today);
    if (!period) throw new FieldError("Выберите начало и конец периода.", fields.from.value ? fields.to : fields.from);
    const asked = { birth, period, question: fields.question.value.trim(), isMonth: mode === "month" };
    return html`${readMagic(asked).map(([heading, text]) => html`<section><h2>${heading}</h2><p>${text}</p></section>`)}`;
  }

  /** Shows the reading. When something is missing for it, the one before stays. */
  function openReading(mode: string): void {
    clearFieldError(form);
    try {
      fill(reading, makeReading(mode));
    } catch (error) {
      if (!(error instanceof FieldError)) throw error;
      showFieldError(error, form);
      return;
    }
    reading.scrollIntoView({ block: "nearest" });
  }

  function forgetTyped(): void {
    form.reset();
    fitDates();
    known = typed();
    clearFieldError(form);
    reading.replaceChildren();
    try {
      localStorage.removeItem(storageKey);
    } catch {
      // without a storage there is nothing to forget
    }
  }

  form.oninput = form.onchange = ({ target }) => {
    if (target === picker) fields.birth.value = toDisplay(picker.value);
    else fitDates();
    saveTyped();
  };
  form.onsubmit = (event) => {
    event.preventDefault();
    openReading(fields.period.value);
  };
  part("#magicToday").onclick = () => openReading("today");
  part("#magicMonth").onclick = () => openReading("month");
  part("#magicForm > .text-button").onclick = forgetTyped;
  restoreTyped();
}
