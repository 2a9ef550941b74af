/*
 * Builds a function bound to one account that sends its requests to the statistics API, returns
 * the data of a successful answer and throws an `ApiError` for any other status.
 */
import { isRecord } from "../kit/records";
import { ApiError, requestJson } from "../kit/request-json";

/** Reads statistics or reports something for them, in the name of one account. Answers never come from a copy. */
export type StatisticsRequest = (path: string, body?: Record<string, unknown>) => Promise<unknown>;

const timeoutMs = 8000;

export const createStatisticsRequest =
  (owner: string, fetcher = (url: string, options?: RequestInit) => fetch(url, options)): StatisticsRequest =>
  async (path, body) => {
    const headers: Record<string, string> = { "x-quilba-account": owner };
    if (body) headers["content-type"] = "application/json";
    // Without a body the method stays unset, which `fetch` treats as GET.
    const message: RequestInit = body ? { method: "POST", body: JSON.stringify(body) } : {};
    const options: RequestInit = { ...message, headers, cache: "no-store" };
    const { response, data } = await requestJson(`/api/project-statistics/${path}`, options, { fetcher, timeoutMs });
    if (response.ok) return data;
    // A missing, empty or non-text error ends up falsy, so the general message below takes its
    // place.
    const text = isRecord(data) && typeof data.error === "string" && data.error;
    throw new ApiError(text || "Статистика недоступна", response.status);
  };
