import { withDeadline } from "../kit/deadline";
import { RecentMap } from "../kit/recent-map";
import { isRecord } from "../kit/records";
import { placeServices } from "./place-services";

const mostAnswers = 100;
const longestWait = 8000;

/** Answers by their addresses: what was asked once on this page is not asked again. */
const answers = new RecentMap<unknown[]>(mostAnswers);

const layers = { city: ["city"], district: ["district", "locality", "county"] };

const late = () => new Error("the geocoder is silent");

/** The places that the geocoder knows by these names, from the smallest to the country around it. */
export async function findPlaces(
  names: readonly string[],
  kind: keyof typeof layers,
  stop: AbortSignal,
): Promise<unknown[]> {
  return withDeadline(
    longestWait,
    async (deadline) => {
      const { geocoder } = await placeServices();
      const query = new URLSearchParams({ q: names.filter(Boolean).join(", "), limit: "7", lang: "default" });
      for (const layer of layers[kind]) query.append("layer", layer);
      const address = `${geocoder}/api/?${query}`;
      const known = answers.get(address);
      if (known) return known;
      const response = await fetch(address, { credentials: "omit", signal: AbortSignal.any([stop, deadline]) });
      if (!response.ok) throw new Error(`the geocoder answered ${response.status}`);
      const reply: unknown = await response.json();
      const features = isRecord(reply) && Array.isArray(reply.features) ? reply.features : [];
      answers.set(address, features);
      return features;
    },
    late,
  );
}
