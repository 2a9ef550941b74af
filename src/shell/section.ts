import type { App } from "../app/app";
import type { ButtonAction, ButtonActions } from "../app/button-actions";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { loadStyle } from "../kit/load-style";
import type { Screen } from "./router";

/** The functions that a section's module must return: one for each of its routes and data attributes. */
export type SectionCode<Route extends string = string, Action extends string = string> = ([Route] extends [never]
  ? unknown
  : { screens: Record<Route, Screen["draw"]> }) &
  ([Action] extends [never] ? unknown : { actions: Record<Action, ButtonAction> });

/** An entry in the list of sections, which the page knows before it loads their code. */
export interface Section<Route extends string = string, Action extends string = string> {
  routes?: Record<Route, Omit<Screen, "draw">>;
  /** The data attributes whose buttons this section handles on all screens: `contact` for `data-contact`. */
  actions?: readonly Action[];
  /** Its actions only open something: whoever is on another screen before the code has come doesn't want that any more. */
  opensHere?: true;
  /** The name of the section's style sheet. */
  style?: string;
  /** Loads the section after the chat list, even if the user doesn't open it. */
  early?: true;
  load: () => Promise<{ openSection: (app: App) => SectionCode<NoInfer<Route>, NoInfer<Action>> }>;
}

/** Creates an entry of the list. The compiler checks that the module handles all of its routes and actions. */
export const section = <Route extends string = never, Action extends string = never>(
  line: Section<Route, Action>,
): Section => line as unknown as Section;

/** The files of a section couldn't be loaded. Browsers remember failed imports, so the page must be reloaded. */
export class SectionMissing extends Error {
  constructor() {
    super("Раздел не загрузился. Проверьте интернет и обновите страницу.");
  }
}

export interface SectionsOptions {
  getApp: () => App;
  /** The style sheet with the shared styles. It loads before the one of the first section. */
  sharedStyle?: string;
  reload?: () => void;
}

/** Returns the screens and actions of all sections. The code of a section is loaded when one of them is first used. */
export function createSections(
  list: readonly Section[],
  { getApp, sharedStyle, reload = () => location.reload() }: SectionsOptions,
) {
  const opened = new Map<Section, Promise<SectionCode>>();
  let shared: Promise<void> | undefined;

  async function loadShared(): Promise<void> {
    if (!sharedStyle) return;
    shared ??= loadStyle(sharedStyle);
    shared.catch(() => {
      shared = undefined;
    });
    await shared;
  }

  async function load({ load, style }: Section, turn?: Promise<unknown>): Promise<SectionCode> {
    const files = Promise.all([load(), loadShared(), style && loadStyle(style)]);
    const [{ openSection }] = await files.catch(() => {
      throw new SectionMissing();
    });
    await turn;
    return openSection(getApp());
  }

  function openOnce(line: Section, turn?: Promise<unknown>): Promise<SectionCode> {
    const code = opened.get(line) ?? load(line, turn);
    opened.set(line, code);
    code.catch(() => opened.delete(line));
    return code;
  }

  /** Opens a section after a press on a button, and shows a message if that takes long. */
  async function openForPress(line: Section): Promise<SectionCode> {
    const late = setTimeout(() => getApp().notice("Открываем…", 2000), 400);
    try {
      return await openOnce(line);
    } finally {
      clearTimeout(late);
    }
  }

  async function offerReload(error: unknown): Promise<null> {
    if (!(error instanceof SectionMissing)) throw error;
    if (await ask({ title: "Не удалось загрузить", text: error.message, yes: "Обновить страницу" })) reload();
    return null;
  }

  const screens: Record<string, Screen> = {};
  const actions: ButtonActions = {};
  for (const line of list) {
    for (const [route, traits] of Object.entries(line.routes ?? {}))
      screens[route] = {
        ...traits,
        async draw(life, isReturn) {
          const code = await openOnce(line);
          if (!life.ended) await code.screens[route]?.(life, isReturn);
        },
      };
    for (const name of line.actions ?? [])
      actions[name] = async (value, button) => {
        const { state } = getApp();
        const { route, chat } = state;
        const code = await openForPress(line).catch(offerReload);
        if (line.opensHere && (state.route !== route || state.chat !== chat)) return;
        await code?.actions[name]?.(value, button);
      };
  }

  return {
    screens,
    actions,
    /** Loads the early sections. It reports no failure: call it again when the connection is back. */
    async openEarly(): Promise<void> {
      // loads all files at a time, but opens the sections in order, so that their menu entries don't change places
      let turn: Promise<unknown> = loadShared().catch(unheard);
      for (const line of list) if (line.early) turn = Promise.allSettled([turn, openOnce(line, turn)]);
      await turn;
    },
  };
}
