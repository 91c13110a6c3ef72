import { isDeepStrictEqual } from "node:util";
import { evaluate, type PageCommand } from "./page-command.ts";

const WHOLE_QUALITY = 90;
const QUALITY = 0.75;

type Box = { x: number; y: number; width: number; height: number };

// The part of a page's world that is used below.
type Picture = { width: number; close(): void };
type Context = { imageSmoothingQuality: string; drawImage(picture: Picture, ...places: number[]): void };
type Canvas = {
  getContext(kind: "2d"): Context;
  convertToBlob(as: { type: string; quality: number }): Promise<{ arrayBuffer(): Promise<ArrayBuffer> }>;
};
type Element = { getBoundingClientRect(): Box };
declare const innerWidth: number;
declare const document: { elementFromPoint(x: number, y: number): Element | null };
declare const createImageBitmap: (from: Blob) => Promise<Picture>;
declare const OffscreenCanvas: new (width: number, height: number) => Canvas;

/** Where the frame is; nothing as soon as something else of the page lies over it, or has taken its place. */
function placeInView(this: Element): Box | undefined {
  const { x, y, width, height } = this.getBoundingClientRect();
  const parts = [0.02, 0.5, 0.98];
  const isSeen = (across: number, down: number) =>
    document.elementFromPoint(x + width * across, y + height * down) === this;
  return parts.every((across) => parts.every((down) => isSeen(across, down))) ? { x, y, width, height } : undefined;
}

/** What stands in a place of the page, from a picture of all of it. It has as many points as the screen. */
async function cut(whole: string, { x, y, width, height }: Box, wanted: number, quality: number): Promise<string> {
  const bytes = Uint8Array.from(atob(whole), (letter) => letter.charCodeAt(0));
  const picture = await createImageBitmap(new Blob([bytes]));
  const points = picture.width / innerWidth;
  const canvas = new OffscreenCanvas(wanted, Math.max(1, Math.round((wanted * height) / width)));
  const context = canvas.getContext("2d");
  context.imageSmoothingQuality = "high";
  const from = [x, y, width, height].map((length) => length * points);
  context.drawImage(picture, ...from, 0, 0, wanted, (wanted * height) / width);
  picture.close();
  const blob = await canvas.convertToBlob({ type: "image/jpeg", quality });
  return btoa(Array.from(new Uint8Array(await blob.arrayBuffer()), (byte) => String.fromCharCode(byte)).join(""));
}

/**
 * How a frame looks at the moment. The browser could cut and shrink the picture itself, but for that it moves and shrinks
 * the whole page before the user's eyes, and when two are taken at once the page stays so.
 */
export async function pictureOfFrame(
  command: PageCommand,
  frameId: string,
  width: number,
): Promise<Uint8Array | undefined> {
  await command("DOM.enable");
  const owner = await command<{ backendNodeId: number }>("DOM.getFrameOwner", { frameId });
  const {
    object: { objectId },
  } = await command<{ object: { objectId: string } }>("DOM.resolveNode", owner);
  const look = async (): Promise<Box | undefined> => {
    const given = { objectId, functionDeclaration: placeInView.toString(), returnByValue: true };
    return (await command<{ result: { value?: Box } }>("Runtime.callFunctionOn", given)).result.value;
  };
  try {
    const place = await look();
    if (!place) return undefined;
    const { data } = await command<{ data: string }>("Page.captureScreenshot", {
      format: "jpeg",
      quality: WHOLE_QUALITY,
    });
    // The user may have gone on to another page meanwhile, which would be in the picture.
    if (!isDeepStrictEqual(await look(), place)) return undefined;
    const picture = await evaluate(command, `(${cut.toString()})(...${JSON.stringify([data, place, width, QUALITY])})`);
    return typeof picture === "string" ? Buffer.from(picture, "base64") : undefined;
  } finally {
    // Else the page would hold the frame for ever.
    await command("Runtime.releaseObject", { objectId });
  }
}
