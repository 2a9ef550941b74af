import type { App } from "../app/app";
import { openSection as openDirectory } from "../contacts/people-directory";
import { whenLeft } from "../forms/standing-screens";
import { reportFault } from "../kit/faults";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { loadStyle } from "../kit/load-style";

/** What the market has for masters, on their screen. */
interface Showcase {
  place: HTMLElement;
  life: Lifetime;
  refresh?: () => Promise<void>;
}

/** The directory of people, with something of the market among the masters. */
export function openSection(app: App) {
  let standing: Showcase | undefined;

  /** Drawn anew, the screen keeps what stands on it. */
  function stand(place: HTMLElement): Showcase {
    if (standing?.place === place) return standing;
    standing?.life.end();
    standing = { place, life: createLifetime() };
    return standing;
  }

  return openDirectory(app, async (place, visit) => {
    const showcase = stand(place);
    const { life } = showcase;
    whenLeft(app, "beauty", visit, () => life.end());
    try {
      const styles = ["market", "beauty-market"].map(loadStyle);
      const [{ openBeautyShowcase }] = await Promise.all([import("../market/beauty-showcase"), ...styles]);
      if (life.ended) return;
      showcase.refresh ??= openBeautyShowcase(app, place, life);
      await showcase.refresh();
    } catch (error) {
      reportFault(error);
      // the masters can be found without it
    }
  });
}
