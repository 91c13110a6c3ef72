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
type Frame = {
  getBoundingClientRect(): { left: number; top: number; width: number; height: number };
  getRootNode(): { elementFromPoint(x: number, y: number): unknown };
};
declare const innerWidth: number;
declare const createImageBitmap: (from: Blob) => Promise<Picture>;
declare const OffscreenCanvas: new (width: number, height: number) => Canvas;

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

/** Whether the frame is in view with nothing over it. */
function isBare(this: Frame): boolean {
  const { left, top, width, height } = this.getBoundingClientRect();
  const root = this.getRootNode();
  const parts = [0.05, 0.275, 0.5, 0.725, 0.95];
  return parts.every((x) => parts.every((y) => root.elementFromPoint(left + x * width, top + y * height) === this));
}

/**
 * How a frame looks at the moment; undefined while anything else is in its place, which isn't the frame's to show. The
 * browser could cut and shrink the picture itself, but for that it moves and shrinks the whole page before the user's
 * eyes, and when two are taken at once the page stays so.
 */
export async function pictureOfFrame(
  command: PageCommand,
  frameId: string,
  width: number,
): Promise<Uint8Array | undefined> {
  await command("DOM.enable");
  const { backendNodeId } = await command<{ backendNodeId: number }>("DOM.getFrameOwner", { frameId });
  const { model } = await command<{ model: { content: number[] } }>("DOM.getBoxModel", { backendNodeId });
  const [x = 0, y = 0, right = 0, , , bottom = 0] = model.content;
  if (right <= x || bottom <= y) return undefined;
  const { object } = await command<{ object: { objectId: string } }>("DOM.resolveNode", { backendNodeId });
  const { objectId } = object;
  const look = async () => {
    const asked = { objectId, functionDeclaration: isBare.toString(), returnByValue: true };
    const { result } = await command<{ result: { value?: unknown } }>("Runtime.callFunctionOn", asked);
    return result.value === true;
  };
  const wasBare = await look();
  const { data } = await command<{ data: string }>("Page.captureScreenshot", {
    format: "jpeg",
    quality: WHOLE_QUALITY,
  });
  const isStillBare = await look();
  await command("Runtime.releaseObject", { objectId });
  if (!wasBare || !isStillBare) return undefined;
  const given = [data, { x, y, width: right - x, height: bottom - y }, width, QUALITY];
  const picture = await evaluate(command, `(${cut.toString()})(...${JSON.stringify(given)})`);
  return typeof picture === "string" ? Buffer.from(picture, "base64") : undefined;
}
