import { reportFault } from "../kit/faults";
import { isRecord } from "../kit/records";

/** Where somebody stopped reading: the page of history that was shown, and the rows that were in view. */

/** One page of a windowed history. `value` is a message id for "around", a cursor for "before" and "after". */
export interface ThreadPageRequest {
  mode: "latest" | "around" | "before" | "after";
  value: string;
}

export interface ReadingAnchor {
  id: string;
  /** The row's top minus the top of the history element. */
  offset: number;
  height?: number;
}

export interface ChatViewport {
  top: number;
  atBottom: boolean;
  /** The distance from the lower edge of the view to the end, for a place at the bottom. Never stored. */
  toEnd?: number;
  /** The first rows in view, at most 3. */
  anchors: ReadingAnchor[];
}

export interface ThreadReadingPosition extends ChatViewport {
  request: ThreadPageRequest;
}

export const latestPage: ThreadPageRequest = { mode: "latest", value: "" };

/** Whether the value can be the id of a message or a conversation in a stored record. */
export const isPlainId = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= 100 && !/[\u0000-\u001f\u007f]/.test(value);

const isWithin = (value: unknown, least: number, most: number): value is number =>
  typeof value === "number" && value >= least && value <= most;

const hasOnly = (record: Record<string, unknown>, keys: string[]) =>
  Object.keys(record).every((key) => keys.includes(key));

function readAnchor(value: unknown): ReadingAnchor {
  if (isRecord(value) && hasOnly(value, ["id", "offset", "height"])) {
    const { id, offset, height } = value;
    if (isPlainId(id) && isWithin(offset, -1e6, 1e6)) {
      if (height === undefined) return { id, offset };
      if (isWithin(height, Number.MIN_VALUE, 1e7)) return { id, offset, height };
    }
  }
  throw new Error("Некорректная точка чтения");
}

/** A cursor is, URI-decoded, the JSON text of [created, message id]. */
function isCursor(text: string): boolean {
  if (text.length > 3000) return false;
  try {
    const parts: unknown = JSON.parse(decodeURIComponent(text));
    if (!Array.isArray(parts) || parts.length !== 2) return false;
    return Number.isSafeInteger(parts[0]) && parts[0] >= 0 && isPlainId(parts[1]);
  } catch (error) {
    reportFault(error);
    return false;
  }
}

function readRequest(value: unknown): ThreadPageRequest {
  if (!isRecord(value) || Object.keys(value).length !== 2 || typeof value.value !== "string")
    throw new Error("Не определена страница истории");
  const text = value.value;
  const request = (mode: ThreadPageRequest["mode"], isValid: boolean): ThreadPageRequest => {
    if (!isValid) throw new Error("Некорректная страница истории");
    return { mode, value: text };
  };
  switch (value.mode) {
    case "latest":
      return request("latest", text === "");
    case "around":
      return request("around", isPlainId(text));
    case "before":
    case "after":
      return request(value.mode, isCursor(text));
    default:
      throw new Error("Не определена страница истории");
  }
}

/** Returns a checked copy; fails with a text for the user if the value is damaged. */
export function readPosition(value: unknown): ThreadReadingPosition {
  if (
    !isRecord(value) ||
    !hasOnly(value, ["top", "atBottom", "anchors", "request"]) ||
    !isWithin(value.top, 0, 1e9) ||
    typeof value.atBottom !== "boolean" ||
    !Array.isArray(value.anchors) ||
    value.anchors.length > 3
  )
    throw new Error("Некорректная позиция чтения");
  const anchors = value.anchors.map(readAnchor);
  if (new Set(anchors.map((anchor) => anchor.id)).size < anchors.length) throw new Error("Повтор точки чтения");
  return { top: value.top, atBottom: value.atBottom, anchors, request: readRequest(value.request) };
}
