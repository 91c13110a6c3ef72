import { setTimeout as pause } from "node:timers/promises";
import type { BrowserAction } from "#shared/pc-node.ts";
import { Refusal } from "../answers.ts";
import { formatAccessibilitySnapshot } from "./accessibility.ts";
import { type Guest, isWebAddress, type Standing } from "./guest.ts";
import { boundedPageImages, LONGEST_ALT, LONGEST_SOURCE, MOST_IMAGES } from "./images.ts";
import { loadAddress, loadEntry, settled } from "./navigation.ts";

type Given = Record<string, unknown>;
type Does = (guest: Guest, given: Given, standing: Standing) => Promise<Record<string, unknown>>;
type Point = { x: number; y: number };
type Box = { model?: { content?: number[] } };
type Layout = { cssVisualViewport: { pageX: number; pageY: number; clientWidth: number; clientHeight: number } };

const malformed = (what: string) => new Refusal("browser_invalid_params", `invalid ${what}`);
const LONGEST_WAY = 100_000;
const WAYS: Record<string, [number, number]> = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] };

/** What agents can do in a page here. `mayLoad` says which addresses of the web are closed to them all the same. */
export const browserActions = (mayLoad: (address: string) => boolean): Record<BrowserAction, Does> => ({
  async navigate(guest, { url }, standing) {
    if (typeof url !== "string" || !isWebAddress(url) || !mayLoad(url))
      throw new Refusal("browser_address_refused", "only pages of the web can be opened");
    await guest.untilUserRests(standing);
    await loadAddress(guest, standing, url);
    return whereItIs(guest, standing);
  },

  async back(guest, _, standing) {
    const { currentIndex, entries } = await guest.history(standing);
    const entry = entries[currentIndex - 1];
    if (!entry || !isWebAddress(entry.url)) throw new Refusal("browser_no_history", "there is no earlier page");
    await guest.untilUserRests(standing);
    await loadEntry(guest, standing, entry.id);
    return whereItIs(guest, standing);
  },

  async snapshot(guest, _, standing) {
    const { document } = guest;
    const { nodes } = await guest.step<{ nodes: unknown[] }>(standing, "Accessibility.getFullAXTree");
    const { text, elementCount, references } = formatAccessibilitySnapshot(nodes);
    // The page may have gone elsewhere while it was described.
    if (guest.document === document) guest.references = references;
    return { ...(await whereItIs(guest, standing)), snapshot: text, elementCount };
  },

  async click(guest, { ref }, standing) {
    await guest.untilUserRests(standing);
    if (!(await choose(guest, standing, nodeOf(guest, ref), undefined)))
      await press(guest, standing, await elementCenter(guest, standing, ref));
    await settled(guest, standing);
    return whereItIs(guest, standing);
  },

  async type(guest, { ref, text }, standing) {
    if (typeof text !== "string") throw malformed("text");
    await guest.untilUserRests(standing);
    const node = nodeOf(guest, ref);
    if (await choose(guest, standing, node, text)) return whereItIs(guest, standing);
    await press(guest, standing, await elementCenter(guest, standing, ref));
    await guest.step(standing, "DOM.focus", { backendNodeId: node }).catch(() => {});
    standing.throwIfAborted();
    if (!(await takesText(guest, standing)))
      throw new Refusal("browser_not_editable", `element ${String(ref)} takes no text`);
    await selectAll(guest, standing);
    const [first = "", ...lines] = text.split(/\r\n?|\n/);
    await write(guest, standing, first);
    for (const line of lines) {
      await pressKey(guest, standing, { key: "Enter", code: "Enter", keyCode: 13, text: "\r" });
      if (line) await guest.step(standing, "Input.insertText", { text: line });
    }
    if (lines.length) await settled(guest, standing);
    return whereItIs(guest, standing);
  },

  async scroll(guest, { direction = "down", amount }, standing) {
    const way = WAYS[String(direction)];
    if (!way) throw malformed("direction");
    await guest.untilUserRests(standing);
    const { cssVisualViewport: view } = await guest.step<Layout>(standing, "Page.getLayoutMetrics");
    const far = typeof amount === "number" && amount > 0 ? Math.min(amount, LONGEST_WAY) : view.clientHeight * 0.8;
    await guest.step(standing, "Input.dispatchMouseEvent", {
      type: "mouseWheel",
      x: view.clientWidth / 2,
      y: view.clientHeight / 2,
      deltaX: way[0] * far,
      deltaY: way[1] * far,
    });
    const place = await scrolled(guest, standing, view);
    return { scroll_x: Math.round(place.pageX), scroll_y: Math.round(place.pageY) };
  },

  async get_images(guest, _, standing) {
    const { result } = await guest.step<{ result: { value?: unknown } }>(standing, "Runtime.callFunctionOn", {
      functionDeclaration: listImages.toString(),
      executionContextId: await ownWorld(guest, standing),
      arguments: [MOST_IMAGES, LONGEST_SOURCE, LONGEST_ALT].map((value) => ({ value })),
      returnByValue: true,
    });
    return { images: boundedPageImages(result.value) };
  },

  async screenshot(guest, _, standing) {
    const shot = await guest.step<{ data: string }>(standing, "Page.captureScreenshot", {
      format: "jpeg",
      quality: 80,
    });
    return { mime_type: "image/jpeg", data: shot.data };
  },

  async close(guest) {
    await guest.close();
    return {};
  },
});

/** A page moves with its next picture, or not at all. */
async function scrolled(guest: Guest, standing: Standing, before: Layout["cssVisualViewport"]) {
  for (let look = 1; ; look++) {
    const { cssVisualViewport: now } = await guest.step<Layout>(standing, "Page.getLayoutMetrics");
    if (look === 8 || now.pageX !== before.pageX || now.pageY !== before.pageY) return now;
    await pause(25);
  }
}

async function whereItIs(guest: Guest, standing: Standing) {
  const { currentIndex, entries } = await guest.history(standing);
  const { url = "", title = "" } = entries[currentIndex] ?? {};
  return { url, title };
}

function nodeOf(guest: Guest, reference: unknown): number {
  const node = typeof reference === "string" ? guest.references.get(reference) : undefined;
  if (node === undefined) throw new Refusal("browser_unknown_ref", "unknown element reference");
  return node;
}

/** Where a press reaches the element, once it is in view. */
async function elementCenter(guest: Guest, standing: Standing, reference: unknown): Promise<Point> {
  const backendNodeId = nodeOf(guest, reference);
  const unseen = new Refusal("browser_not_visible", `element ${String(reference)} is not visible`);
  const measured = async () => {
    await guest.step(standing, "DOM.scrollIntoViewIfNeeded", { backendNodeId });
    return guest.step<Box>(standing, "DOM.getBoxModel", { backendNodeId });
  };
  const { model } = await measured().catch((): Box => {
    standing.throwIfAborted();
    return {};
  });
  const quad = model?.content ?? [];
  if (quad.length < 8) throw unseen;
  const mean = (from: number) => [0, 2, 4, 6].reduce((sum, at) => sum + quad[at + from]!, 0) / 4;
  return { x: mean(0), y: mean(1) };
}

async function press(guest: Guest, standing: Standing, point: Point): Promise<void> {
  const mouse = (type: string, buttons: number) =>
    guest.step(standing, "Input.dispatchMouseEvent", { type, ...point, button: "left", buttons, clickCount: 1 });
  await guest.step(standing, "Input.dispatchMouseEvent", { type: "mouseMoved", ...point });
  await mouse("mousePressed", 1);
  await mouse("mouseReleased", 0);
}

/** The list of a choice opens in no page without a window, so its lines are chosen at once. False for anything else. */
async function choose(guest: Guest, standing: Standing, node: number, text: string | undefined): Promise<boolean> {
  const { node: described } = await guest.step<{ node: { nodeName: string } }>(standing, "DOM.describeNode", {
    backendNodeId: node,
  });
  if (described.nodeName !== (text === undefined ? "OPTION" : "SELECT")) return false;
  const { object } = await guest.step<{ object: { objectId: string } }>(standing, "DOM.resolveNode", {
    backendNodeId: node,
    executionContextId: await ownWorld(guest, standing),
  });
  const { result } = await guest.step<{ result: { value?: unknown } }>(standing, "Runtime.callFunctionOn", {
    objectId: object.objectId,
    functionDeclaration: chooseOption.toString(),
    arguments: [{ value: text ?? "" }],
    returnByValue: true,
  });
  if (result.value !== true) throw new Refusal("browser_no_option", "there is no such choice");
  return true;
}

type Key = { key: string; code: string; keyCode: number; text?: string; modifiers?: number; commands?: string[] };

async function pressKey(guest: Guest, standing: Standing, { keyCode, ...key }: Key): Promise<void> {
  const given = { ...key, windowsVirtualKeyCode: keyCode };
  await guest.step(standing, "Input.dispatchKeyEvent", { type: key.text ? "keyDown" : "rawKeyDown", ...given });
  await guest.step(standing, "Input.dispatchKeyEvent", { type: "keyUp", ...given, text: undefined });
}

/** A text without a field would be written into the last one that had the focus. */
async function takesText(guest: Guest, standing: Standing): Promise<boolean> {
  const { result } = await guest.step<{ result: { value?: unknown } }>(standing, "Runtime.callFunctionOn", {
    functionDeclaration: isWriting.toString(),
    executionContextId: await ownWorld(guest, standing),
    returnByValue: true,
  });
  return result.value === true;
}

/** What is typed takes the place of what stood there, so that a repeated command doesn't write it twice. */
const selectAll = (guest: Guest, standing: Standing) =>
  pressKey(guest, standing, { key: "a", code: "KeyA", keyCode: 65, modifiers: 2, commands: ["selectAll"] });

async function write(guest: Guest, standing: Standing, text: string): Promise<void> {
  if (text) await guest.step(standing, "Input.insertText", { text });
  else await pressKey(guest, standing, { key: "Delete", code: "Delete", keyCode: 46, commands: ["delete"] });
}

/** A world in the page whose functions the page can't replace by its own. */
export async function ownWorld(guest: Guest, standing: Standing): Promise<number> {
  const { frameTree } = await guest.step<{ frameTree: { frame: { id: string } } }>(standing, "Page.getFrameTree");
  const { executionContextId } = await guest.step<{ executionContextId: number }>(
    standing,
    "Page.createIsolatedWorld",
    {
      frameId: frameTree.frame.id,
      worldName: "morvane",
    },
  );
  return executionContextId;
}

// The part of a page's world that is used below.
type Picture = { currentSrc: string; src: string; alt: string; naturalWidth: number; naturalHeight: number };
type Choice = { text: string; value: string; selected: boolean; closest?: (of: string) => Choices | null };
type Choices = Choice & { options: Iterable<Choice>; dispatchEvent(event: unknown): void };
type Focused = { isContentEditable: boolean; type?: string; localName: string } & {
  shadowRoot?: { activeElement: Focused | null } | null;
};
declare const document: { images: Iterable<Picture>; activeElement: Focused | null };

function isWriting(): boolean {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  if (!focused) return false;
  const pressed = ["button", "checkbox", "color", "file", "image", "radio", "range", "reset", "submit"];
  const isField = focused.localName === "input" && !pressed.includes(focused.type ?? "");
  // A frame of others has its own focus.
  return focused.isContentEditable || isField || ["textarea", "iframe", "frame"].includes(focused.localName);
}

function chooseOption(this: Choice | Choices, wanted: string): boolean {
  const choices = "options" in this ? this : this.closest?.("select");
  const option = "options" in this ? [...this.options].find((one) => one.text.trim() === wanted.trim()) : this;
  if (!choices || !option) return false;
  option.selected = true;
  for (const name of ["input", "change"]) choices.dispatchEvent(new Event(name, { bubbles: true }));
  return true;
}

function listImages(most: number, longestSource: number, longestAlt: number) {
  return [...document.images].slice(0, most).map((image) => ({
    src: (image.currentSrc || image.src).slice(0, longestSource),
    alt: image.alt.slice(0, longestAlt),
    width: image.naturalWidth,
    height: image.naturalHeight,
  }));
}
