import { isBase64 } from "#shared/base64.ts";
import { cut } from "#shared/cut.ts";
import { normalizeApp } from "#shared/memory/exclusions.ts";
import { isRecord } from "#shared/readers.ts";
import { SECURE_TEXT } from "#shared/secret-words.ts";
import { sha256 } from "../tasks/request.ts";
import { doesMore, isAnswer, SECURE_ROLE } from "./words.ts";

export type Payload = Record<string, unknown>;
export const MAX_SNAPSHOT_ELEMENTS = 600;
const MAX_APPLICATIONS = 200;
const MAX_WINDOWS = 200;
const MAX_SNAPSHOT_CHARS = 120_000;
const MAX_SCREENSHOT_BASE64_CHARS = 7_000_000;
const FIELD_ROLE = /^(ax)?(entry|edit|text|text ?(field|area|box)|search ?(field|box))$/i;
const HIDDEN = "[secure control hidden]";

const records = (value: unknown): Payload[] => (Array.isArray(value) ? value.filter(isRecord) : []);
const inner = (payload: Payload, name: string): Payload => (isRecord(payload[name]) ? payload[name] : {});
const within = (value: unknown, most: number): string | undefined =>
  typeof value === "string" && value.length <= most ? value : undefined;
const isId = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0;
const cutText = (value: unknown, most: number): string => (typeof value === "string" ? cut(value, most) : "");

/** The last object that a program has printed; before it there may be words of any kind. */
export function findJSONObject(output: string): Payload {
  const whole = output.trim();
  for (const candidate of [whole, ...whole.split(/\r?\n/).toReversed()]) {
    if (!candidate.trimStart().startsWith("{")) continue;
    try {
      const value: unknown = JSON.parse(candidate);
      if (isRecord(value)) return value;
    } catch {
      // A line that only begins like one.
    }
  }
  throw new Error("PC UI driver returned invalid JSON");
}

const listed = (payload: Payload, name: string): Payload[] => {
  const [structured, data] = [inner(payload, "structuredContent")[name], inner(payload, "data")[name]];
  return records([structured, data, payload[name], payload["data"]].find(Array.isArray));
};
export const driverWindows = (payload: Payload): Payload[] => listed(payload, "windows");
export const driverApplications = (payload: Payload): Payload[] => listed(payload, "apps");

/** Drivers put their answer into either of two records, or nowhere. */
export const answerOf = (payload: Payload): Payload =>
  [payload["structuredContent"], payload["data"]].find(isRecord) ?? payload;

export type ClipboardContent = { types: string[]; text?: string };

export function clipboardOf(payload: Payload, withText: boolean): ClipboardContent {
  const { types, text } = answerOf(payload);
  return {
    types: (Array.isArray(types) ? types.slice(0, 32) : []).map((type) => String(type).slice(0, 128)),
    ...(withText && typeof text === "string" && { text: cut(text, 8192) }),
  };
}

export type Launched = {
  app: string;
  bundle_id?: string;
  window_ready: boolean;
  /** It may still get one. */ isPending: boolean;
};

/** What became of a program that was opened. Undefined when its names can't be used. */
export function launchOf(payload: Payload, asked: string): Launched | undefined {
  const told = answerOf(payload);
  const app = inner(told, "app");
  const bundle = told["bundle_id"] ?? app["bundle_id"];
  const name = told["name"] ?? app["name"] ?? asked;
  if (within(name, 256) === undefined || (bundle != null && within(bundle, 256) === undefined)) return undefined;
  const state = told["launch_state"];
  const words = [told["window_ready"], inner(told, "launch_state")["window_ready"]];
  const isReady = words.includes(true) || state === "window_ready" || driverWindows(payload).some(isVisible);
  const isPending = words.includes(false) || state === "process_started";
  return {
    app: name as string,
    ...(typeof bundle === "string" && bundle && { bundle_id: bundle }),
    window_ready: isReady && !isPending,
    isPending,
  };
}

export type PermissionVerdict = "granted" | "denied" | "unknown";
const GRANTED: unknown[] = [true, "granted", "authorized", "allowed"];
const DENIED: unknown[] = [false, "denied", "restricted", "blocked"];

export function parsePCUIDriverPermission(payload: Payload): PermissionVerdict {
  const structured = inner(payload, "structuredContent");
  const permissions = isRecord(payload["permissions"]) ? payload["permissions"] : inner(structured, "permissions");
  const first = (name: string) => [payload, structured, permissions].map((one) => one[name]).find((one) => one != null);
  const [accessibility, screen] = [first("accessibility"), first("screen_recording")];
  if (DENIED.includes(accessibility) || DENIED.includes(screen)) return "denied";
  if (GRANTED.includes(accessibility) && GRANTED.includes(screen)) return "granted";
  const status = first("status");
  const word = typeof status === "string" ? status.toLowerCase() : status;
  if (GRANTED.includes(word)) return "granted";
  if (DENIED.includes(word)) return "denied";
  return GRANTED.includes(accessibility) && screen === undefined ? "granted" : "unknown";
}

export function sanitizePCUIApplications(payload: Payload) {
  const seen = new Set<string>();
  return driverApplications(payload)
    .flatMap((item) => {
      const name = within(item["name"], 256);
      const bundle = item["bundle_id"] === undefined ? "" : within(item["bundle_id"], 256);
      if (name === undefined || bundle === undefined || seen.has(`${bundle}\0${name}`)) return [];
      seen.add(`${bundle}\0${name}`);
      const states = { running: item["running"] === true, active: item["active"] === true };
      return [{ name, ...(bundle && { bundle_id: bundle }), ...states }];
    })
    .slice(0, MAX_APPLICATIONS);
}

export const isVisible = (item: Payload): boolean => item["off_screen"] !== true && item["is_on_screen"] !== false;
export const appNameOf = (item: Payload): unknown => item["app_name"] ?? item["name"];

export type PCUIWindow = {
  app: string;
  title: string;
  pid: number;
  window_id: number;
  active: boolean;
  z_index: number;
  role?: string;
  bounds?: { x: number; y: number; width: number; height: number };
  /** Some systems have several desktops, and show one of them. */
  on_current_space?: boolean;
  space_ids?: number[];
};

/** Windows that can be named, the one in front first. Without an application, those of all. */
export function sanitizePCUIWindows(payload: Payload, app: string | undefined, withHidden = false): PCUIWindow[] {
  const seen = new Set<string>();
  const kept: PCUIWindow[] = [];
  for (const item of driverWindows(payload)) {
    if (kept.length >= MAX_WINDOWS) break;
    if (!withHidden && !isVisible(item)) continue;
    const name = within(appNameOf(item), 256);
    const title = within(item["title"] ?? "", 512);
    const role = item["subrole"] ?? item["role"];
    const { pid, window_id } = item;
    if (name === undefined || title === undefined || !isId(pid) || !isId(window_id)) continue;
    if (role !== undefined && within(role, 128) === undefined) continue;
    if (app !== undefined && normalizeApp(name) !== normalizeApp(app)) continue;
    if (seen.has(`${pid} ${window_id}`)) continue;
    seen.add(`${pid} ${window_id}`);
    const z = Number(item["z_index"]);
    const bounds = boundsOf(item["bounds"]);
    const { on_current_space: isHere, space_ids } = item;
    const spaces = Array.isArray(space_ids) ? space_ids.slice(0, 8).filter(isId) : [];
    kept.push({
      app: name,
      title,
      pid,
      window_id,
      active: [item["active"], item["is_active"], item["focused"]].includes(true),
      z_index: Number.isFinite(z) && Math.abs(z) <= 1_000_000 ? z : 0,
      ...(typeof role === "string" && { role }),
      ...(bounds && { bounds }),
      ...(typeof isHere === "boolean" && { on_current_space: isHere }),
      ...(spaces.length > 0 && { space_ids: spaces }),
    });
  }
  return kept.toSorted((a, b) => Number(b.active) - Number(a.active) || b.z_index - a.z_index);
}

function boundsOf(value: unknown): PCUIWindow["bounds"] {
  const { x, y, width, height } = isRecord(value) ? value : {};
  const numbers = [x, y, width, height].map((one) => (typeof one === "number" && Number.isFinite(one) ? one : NaN));
  const [left = NaN, top = NaN, w = NaN, h = NaN] = numbers;
  return w >= 1 && h >= 1 && !Number.isNaN(left + top) ? { x: left, y: top, width: w, height: h } : undefined;
}

export type Screenshot = {
  screenshot_b64: string;
  screenshot_mime_type: "image/png" | "image/jpeg";
  screenshot_width: number;
  screenshot_height: number;
};
const IMAGES = ["screenshot_png_b64", "screenshot_jpeg_b64", "screenshot_b64"];

export function sanitizedScreenshot(payload: Payload): Screenshot | undefined {
  const sources = [inner(payload, "structuredContent"), inner(payload, "data"), payload];
  const source = sources.find((one) => IMAGES.some((name) => typeof one[name] === "string"));
  const data = source && IMAGES.map((name) => source[name]).find((one) => typeof one === "string" && one);
  if (!source || typeof data !== "string" || data.length > MAX_SCREENSHOT_BASE64_CHARS) return undefined;
  const guessed = source["screenshot_jpeg_b64"] ? "image/jpeg" : "image/png";
  const kind = source["screenshot_mime_type"] ?? guessed;
  const sides = [source["screenshot_width"], source["screenshot_height"]];
  const areSides = sides.every((side) => isId(side) && side <= 16_384);
  if ((kind !== "image/png" && kind !== "image/jpeg") || !areSides || !isBase64(data)) return undefined;
  return {
    screenshot_b64: data,
    screenshot_mime_type: kind,
    screenshot_width: sides[0] as number,
    screenshot_height: sides[1] as number,
  };
}

/** Where the first pixel of the desktop's picture is: a screen may stand left of the main one, or above it. */
export function screenshotOrigin({ screenshot_origin: origin }: Payload): { x: number; y: number } {
  const { x, y } = isRecord(origin) ? origin : {};
  return typeof x === "number" && typeof y === "number" ? { x, y } : { x: 0, y: 0 };
}

export type ElementSet = {
  elements: Payload[];
  known: Set<number>;
  sensitive: Set<number>;
  confirmation: Set<number>;
  tokens: Map<number, string>;
  /** The look in which the elements have their numbers, for drivers that give them no tokens. */
  snapshotId?: string | number;
  focusedSensitive: boolean;
  /** What has the keys. Absent when nobody says. */
  focused?: Thing;
  /** There is more in the window than was looked at. */
  isCut: boolean;
};

/** What lies at a place, or has the keys. */
export type Thing = {
  role: string;
  name: string;
  /** It takes letters; anything else may be pressed by them. */
  editable: boolean;
  /** What is said right before it, or by its dialog. */
  about: string;
};

export function thingOf(value: unknown): Thing | undefined {
  if (!isRecord(value)) return undefined;
  const { role, name, editable, about } = value;
  return {
    role: cutText(role, 128),
    name: cutText(name, 512),
    editable: editable === true,
    about: cutText(about, 512),
  };
}

export type Hit = { window: PCUIWindow; thing?: Thing };

/** What a step would hit, as our own driver tells it. */
export const hitsOf = (payload: Payload): Hit[] =>
  records(payload["hits"]).flatMap((item) => {
    const [window] = sanitizePCUIWindows({ windows: [item] }, undefined);
    const thing = thingOf(item["thing"]);
    // Whoever can't be named can't be judged.
    if (!window) throw new Error("PC UI driver named no window");
    return [{ window, ...(thing && { thing }) }];
  });

/** What agents see of a window's things. Of a field for secrets they learn that it is there, and no more. */
export function sanitizePCUIElements(payload: Payload): ElementSet {
  const set: ElementSet = {
    elements: [],
    known: new Set(),
    sensitive: new Set(),
    confirmation: new Set(),
    tokens: new Map(),
    focusedSensitive: false,
    isCut: payload["is_cut"] === true,
  };
  const id = answerOf(payload)["snapshot_id"] ?? payload["snapshot_id"];
  if (typeof id === "number" || (typeof id === "string" && id)) set.snapshotId = id;
  const structured = inner(payload, "structuredContent")["elements"];
  const raw = Array.isArray(structured) ? structured : payload["elements"];
  set.isCut ||= Array.isArray(raw) && raw.length >= MAX_SNAPSHOT_ELEMENTS;
  let text: string | undefined;
  const about = (name: string) => (isAnswer(name) ? saidBefore((text ??= snapshotTextOf(payload)), name) : "");
  for (const item of records(Array.isArray(raw) ? raw.slice(0, MAX_SNAPSHOT_ELEMENTS) : [])) {
    const index = item["index"] ?? item["element_index"];
    if (!isId(index)) continue;
    const [role, subrole] = [cutText(item["role"], 128), cutText(item["subrole"], 128)];
    const name = cutText(item["name"] ?? item["label"], 512);
    const words = [role, subrole, name, item["title"], item["description"], item["placeholder"]];
    const descriptor = words
      .map((word) => cutText(word, 2048))
      .join(" ")
      .slice(0, 2048);
    const token = within(item["element_token"], 4096);
    set.known.add(index);
    if (token !== undefined) set.tokens.set(index, token);
    if (SECURE_ROLE.test(`${role} ${subrole}`) || SECURE_TEXT.test(descriptor)) {
      set.sensitive.add(index);
      set.focusedSensitive ||= item["focused"] === true;
      set.elements.push({ index, role: "secure", name: HIDDEN, disabled: true });
      continue;
    }
    const thing = { role, name, editable: FIELD_ROLE.test(role), about: about(name) };
    if (doesMore(thing)) set.confirmation.add(index);
    if (item["focused"] === true) set.focused = thing;
    const { value, enabled, selected } = item;
    set.elements.push({
      index,
      role,
      name,
      ...(typeof value === "string" && { value: cut(value, 2048) }),
      ...(typeof enabled === "boolean" && { enabled }),
      ...(typeof selected === "boolean" && { selected }),
    });
  }
  return set;
}

const [LINES_BEFORE, SHORT_TEXT] = [3, 600];
/** What a button answers: the lines before it, or all that a small window says. */
function saidBefore(text: string, name: string): string {
  const lines = text.split("\n");
  const isIt = (line: string) => line.split(/[^\p{L}\p{N}]+/u).includes(name.trim());
  const at = lines.findLastIndex(isIt);
  if (at > 0) return lines.slice(Math.max(0, at - LINES_BEFORE), at).join("\n");
  return text.length <= SHORT_TEXT ? text : "";
}

export function redactSnapshotText(value: unknown): string {
  if (typeof value !== "string") return "";
  const kept: string[] = [];
  let length = 0;
  for (const line of value.split(/\r?\n/)) {
    const shown = SECURE_TEXT.test(line) || SECURE_ROLE.test(line) ? HIDDEN : line;
    length += shown.length + 1;
    if (length > MAX_SNAPSHOT_CHARS) break;
    kept.push(shown);
  }
  return kept.join("\n");
}

export function snapshotTextOf(payload: Payload): string {
  const data = payload["data"];
  const trees = [inner(payload, "structuredContent"), inner(payload, "data"), payload].map(
    (one) => one["tree_markdown"],
  );
  return redactSnapshotText(
    trees.find((tree) => tree !== undefined) ?? (typeof data === "string" ? data : inner(payload, "data")["text"]),
  );
}

/** Says whether a window is still as it was when the agent looked at it. */
export function stateFingerprint(payload: Payload): string {
  const { elements, focusedSensitive } = sanitizePCUIElements(payload);
  return sha256(JSON.stringify({ tree: snapshotTextOf(payload), elements, focused_sensitive: focusedSensitive }));
}
