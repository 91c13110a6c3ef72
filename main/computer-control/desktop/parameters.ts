import { isRecord } from "#shared/readers.ts";
import { Refusal } from "../answers.ts";

export type Given = Record<string, unknown>;
export const invalid = (what: string) => new Refusal("pc_ui_invalid_params", `invalid ${what}`);

export function requiredText(given: Given, name: string, most: number, mayBeEmpty = false): string {
  const value = given[name];
  if (typeof value !== "string" || value.length > most || (!mayBeEmpty && !value)) throw invalid(name);
  return value;
}

/** The names on the way to a line of a menu, the menu's own first. */
export function menuPathOf({ path }: Given): string[] {
  const isName = (name: unknown) => typeof name === "string" && name.trim() !== "" && name.length <= 256;
  if (!Array.isArray(path) || path.length < 1 || path.length > 8 || !path.every(isName)) throw invalid("path");
  return path as string[];
}

const isPixel = (value: unknown): value is number => typeof value === "number" && value >= 0 && value <= 1_000_000;

/** Whether the pair is there. Half of one means nothing. */
export function validateCoordinatePair(given: Given, x = "x", y = "y", isNeeded = false): boolean {
  const [isX, isY] = [given[x] !== undefined, given[y] !== undefined];
  if (isX !== isY || (isNeeded && !isX)) throw invalid(`${x}/${y}`);
  if (isX && !(isPixel(given[x]) && isPixel(given[y]))) throw invalid(`${x}/${y}`);
  return isX;
}

const MODIFIERS = ["cmd", "shift", "option", "alt", "ctrl"];
/** The keys that are held meanwhile. */
export const modifiersOf = ({ modifiers }: Given): string[] =>
  Array.isArray(modifiers) ? [...new Set(modifiers.map((one) => String(one).toLowerCase()))] : [];

/** All keys of a stroke, as they are pressed one after the other. */
export function keysOf(given: Given): string[] {
  const named = requiredText(given, "key", 64).split("+").filter(Boolean);
  return [...modifiersOf(given).filter((one) => !named.includes(one)), ...named];
}

export function validateDeliveryAndModifiers({ delivery_mode: mode, modifiers }: Given): void {
  if (mode !== undefined && mode !== "background" && mode !== "foreground") throw invalid("delivery mode");
  if (modifiers === undefined) return;
  const areKnown =
    Array.isArray(modifiers) &&
    modifiers.length <= 5 &&
    modifiers.every((one) => typeof one === "string" && MODIFIERS.includes(one.toLowerCase()));
  if (!areKnown) throw invalid("modifiers");
}

const onlyKeys = (value: Given, ...names: string[]) => Object.keys(value).every((name) => names.includes(name));
const isAbsent = (value: unknown) => value === undefined || value === null;

export type VerifyExpectation = { window?: Given; element?: Given & { selector: Given } };

export function validateVerifyExpect(value: unknown): VerifyExpectation[] {
  const isSound =
    Array.isArray(value) && value.length >= 1 && value.length <= 8 && JSON.stringify(value).length <= 8192;
  if (!isSound) throw invalid("verify expectation");
  return value.map((item: unknown) => {
    if (!isRecord(item) || !onlyKeys(item, "window", "element")) throw invalid("verify expectation");
    const window = isRecord(item["window"]) ? item["window"] : undefined;
    const element = isRecord(item["element"]) ? item["element"] : undefined;
    if (!window && !element) throw invalid("verify expectation");
    if (window) checkWindow(window);
    return { ...(window && { window }), ...(element && { element: checkedElement(element) }) };
  });
}

function checkWindow(window: Given): void {
  const { exists, bounds } = window;
  if (!onlyKeys(window, "exists", "bounds") || (exists !== undefined && typeof exists !== "boolean"))
    throw invalid("verify window expectation");
  if (isAbsent(bounds)) return;
  const names = ["x", "y", "width", "height"];
  if (!isRecord(bounds) || !onlyKeys(bounds, ...names, "tolerance_px")) throw invalid("verify bounds");
  const tolerance = bounds["tolerance_px"];
  const isTolerance = tolerance === undefined || (typeof tolerance === "number" && tolerance >= 0 && tolerance <= 100);
  if (!isTolerance || !names.every((name) => Number.isFinite(bounds[name]))) throw invalid("verify bounds");
}

function checkedElement(element: Given): Given & { selector: Given } {
  const { selector, exists, enabled, selected, value_equals: value } = element;
  if (!onlyKeys(element, "selector", "exists", "enabled", "selected", "value_equals"))
    throw invalid("verify element expectation");
  const isText = (one: unknown, most: number) => one === undefined || (typeof one === "string" && one.length <= most);
  const isSelector =
    isRecord(selector) &&
    onlyKeys(selector, "role", "label_contains") &&
    isText(selector["role"], 128) &&
    isText(selector["label_contains"], 256);
  if (!isSelector) throw invalid("verify selector");
  if (exists !== undefined && exists !== true) throw invalid("verify exists");
  if (!isAbsent(enabled) && typeof enabled !== "boolean") throw invalid("verify enabled");
  if (!isAbsent(selected) && typeof selected !== "boolean") throw invalid("verify selected");
  if (!isAbsent(value) && !isText(value, 2048)) throw invalid("verify element expectation");
  return { ...element, selector };
}

export type Part = { x: number; y: number; width: number; height: number };

/** The part of a picture that an agent wants to see larger; undefined for all of it. */
export function partOf(given: Given): Part | undefined {
  const isFrom = validateCoordinatePair(given, "x1", "y1");
  if (validateCoordinatePair(given, "x2", "y2") !== isFrom) throw invalid("x1/y1/x2/y2");
  if (!isFrom) return undefined;
  const [x1, y1, x2, y2] = ["x1", "y1", "x2", "y2"].map((name) => Math.round(given[name] as number)) as [
    number,
    number,
    number,
    number,
  ];
  if (x2 <= x1 || y2 <= y1) throw invalid("x1/y1/x2/y2");
  return { x: x1, y: y1, width: x2 - x1, height: y2 - y1 };
}

/** Points of an enlarged part, as points of the whole picture. */
export function outOfPart(given: Given, part: Part, shown: { width: number; height: number }): Given {
  const back = (names: readonly string[], begin: number, scale: number) =>
    names.flatMap((name) => (typeof given[name] === "number" ? [[name, begin + given[name] * scale]] : []));
  return {
    ...given,
    ...Object.fromEntries([
      ...back(WIDE, part.x, part.width / shown.width),
      ...back(HIGH, part.y, part.height / shown.height),
    ]),
  };
}

const WIDE = ["x", "from_x", "to_x", "x1", "x2"];
const HIGH = ["y", "from_y", "to_y", "y1", "y2"];

/** Agents point at pixels of the picture that they got last, and at nothing beside it. */
export function assertWithin(given: Given, width: number, height: number): void {
  for (const [names, most] of [
    [WIDE, width],
    [HIGH, height],
  ] as const)
    for (const name of names) if (typeof given[name] === "number" && given[name] > most) throw invalid(name);
}
export const pointsAtPixels = (given: Given): boolean => WIDE.some((name) => given[name] !== undefined);
