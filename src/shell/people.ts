import type { App } from "../app/app";
import { openSection as openDirectory } from "../contacts/people-directory";
import { whenLeft } from "../forms/standing-screens";
import { reportFault } from "../kit/faults";
import { createLifetime, type Lifetime } from "../kit/lifetime";
import { loadStyle } from "../kit/load-style";

/** The listings of the market on the screen with the masters. */
interface Showcase {
  place: HTMLElement;
  life: Lifetime;
  refresh?: () => Promise<void>;
}

/** The directory of people. Its screen with the masters also shows listings of the market. */
export function openSection(app: App) {
  let standing: Showcase | undefined;

  /** Keeps the listings when the same screen is drawn again. */
  function showcaseIn(place: HTMLElement): Showcase {
    if (standing?.place === place) return standing;
    standing?.life.end();
    standing = { place, life: createLifetime() };
    return standing;
  }

  return openDirectory(app, async (place, visit) => {
    const showcase = showcaseIn(place);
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
      // the search for masters works without the listings
    } finally {
      place.removeAttribute("data-expected");
    }
  });
}
