import type { App } from "../app/app";
import type { ButtonAction, ButtonActions } from "../app/button-actions";
import { ask } from "../kit/dialogs";
import { unheard } from "../kit/faults";
import { loadStyle } from "../kit/load-style";
import type { Screen } from "./router";

/** What the code of a section answers for: the routes and the click attributes of its line. */
export type SectionCode<Route extends string = string, Action extends string = string> = ([Route] extends [never]
  ? unknown
  : { screens: Record<Route, Screen["draw"]> }) &
  ([Action] extends [never] ? unknown : { actions: Record<Action, ButtonAction> });

/** A section as the page knows it before its code is there. */
export interface Section<Route extends string = string, Action extends string = string> {
  routes?: Record<Route, Omit<Screen, "draw">>;
  /** Data attributes of buttons on any screen (`contact` is `data-contact`): a press on one comes here. */
  actions?: readonly Action[];
  /** The name of its own style sheet. */
  style?: string;
  /** It has work without being opened: its code comes by itself, once the chat list stands. */
  early?: true;
  load: () => Promise<{ openSection: (app: App) => SectionCode<NoInfer<Route>, NoInfer<Action>> }>;
}

/** A line of the list: the compiler checks that the code keeps what the line promises. */
export const section = <Route extends string = never, Action extends string = never>(
  line: Section<Route, Action>,
): Section => line as unknown as Section;

/** The files of a section didn't come. A browser may remember that, so only a new page can try again. */
export class SectionMissing extends Error {
  constructor() {
    super("Раздел не загрузился. Проверьте интернет и обновите страницу.");
  }
}

export interface SectionsOptions {
  getApp: () => App;
  /** The sheet that those of the sections build on. It stands before them. */
  sharedStyle?: string;
  reload?: () => void;
}

/** Loads each section when it is first used, and gives the router and the buttons their part of it at once. */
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

  function open(line: Section, turn?: Promise<unknown>): Promise<SectionCode> {
    const code = opened.get(line) ?? load(line, turn);
    opened.set(line, code);
    code.catch(() => opened.delete(line));
    return code;
  }

  /** For a press: the menu that it was made in may have closed over it, so a slow line has to show that something comes. */
  async function openForPress(line: Section): Promise<SectionCode> {
    const late = setTimeout(() => getApp().notice("Открываем…", 2000), 400);
    try {
      return await open(line);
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
          const code = await open(line);
          if (!life.ended) await code.screens[route]?.(life, isReturn);
        },
      };
    for (const name of line.actions ?? [])
      actions[name] = async (value, button) => {
        const code = await openForPress(line).catch(offerReload);
        await code?.actions[name]?.(value, button);
      };
  }

  return {
    screens,
    actions,
    /** Without a connection it fails silently: call it again when there is one. */
    async openEarly(): Promise<void> {
      // the files come all at once, but what they add to the menu has the same place every time
      let turn: Promise<unknown> = loadShared().catch(unheard);
      for (const line of list) if (line.early) turn = Promise.allSettled([turn, open(line, turn)]);
      await turn;
    },
  };
}
