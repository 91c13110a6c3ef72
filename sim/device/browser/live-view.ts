import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { WebSocket } from "ws";
import sharp from "sharp";
import type { BrowserSession, BrowserTab, ViewSize } from "./sessions.ts";

/** The pages of the simulated browser are pictures; a press on the button of the first leads to the second. */
const DRAWN = { width: 560, height: 880 };
const BUTTON = { left: 36, top: 602, right: 224, bottom: 652 };
const pictureOf = (name: BrowserTab["page"]) => readFileSync(join(import.meta.dirname, `pages/${name}.png`));

/** How much larger a picture has to be to fill this size, from its top. */
const scaleFor = ({ width, height }: ViewSize) => Math.max(width / DRAWN.width, height / DRAWN.height);
const filling = (name: BrowserTab["page"], size: ViewSize): Promise<Buffer> =>
  sharp(pictureOf(name))
    .resize({ ...size, fit: "cover", position: "top" })
    .png()
    .toBuffer();

const TIGHT_PNG = -260;
const DESKTOP_SIZE = -223;
const PNG_CONTROL = 0xa0;
/** Lengths of the client's messages by their first byte, where they are fixed. */
const LENGTHS: Record<number, number> = { 0: 20, 3: 10, 4: 8, 5: 6 };

const bytes = (...parts: [size: 1 | 2 | 4, value: number][]): Buffer => {
  const buffer = Buffer.alloc(parts.reduce((sum, [size]) => sum + size, 0));
  let at = 0;
  for (const [size, value] of parts)
    at = size === 4 ? buffer.writeInt32BE(value, at) : buffer.writeUIntBE(value, at, size);
  return buffer;
};

/** Seven bits at a time, the lowest first. */
const compactLength = (length: number): Buffer =>
  Buffer.from([(length & 0x7f) | 0x80, ((length >> 7) & 0x7f) | 0x80, length >> 14]);

/** First the size, then all that is to be seen. */
function frame(picture: Buffer, { width, height }: ViewSize): Buffer {
  const whole = (encoding: number) => bytes([2, 0], [2, 0], [2, width], [2, height], [4, encoding]);
  const begin = bytes([1, 0], [1, 0], [2, 2]);
  const drawn = [Buffer.from([PNG_CONTROL]), compactLength(picture.length), picture];
  return Buffer.concat([begin, whole(DESKTOP_SIZE), whole(TIGHT_PNG), ...drawn]);
}

const serverInit = (name: string, { width, height }: ViewSize): Buffer =>
  Buffer.concat([
    bytes([2, width], [2, height]),
    // 32 bits for a pixel, 24 of them colour, red last.
    Buffer.from([32, 24, 0, 1, 0, 255, 0, 255, 0, 255, 0, 8, 16, 0, 0, 0]),
    bytes([4, name.length]),
    Buffer.from(name),
  ]);

/** Shows a browser over the remote framebuffer protocol (RFC 6143), without a password. */
export function showBrowser(socket: WebSocket, { tab, size, resized }: BrowserSession): void {
  let isDrawn = false;
  let isAwaited = false;
  let unread = Buffer.alloc(0);
  const draw = () => {
    if (!isAwaited || isDrawn) return;
    isAwaited = false;
    isDrawn = true;
    const wanted = { ...size };
    void filling(tab.page, wanted).then((picture) => socket.send(frame(picture, wanted)));
  };
  const drawAnew = () => {
    isDrawn = false;
    draw();
  };
  resized.add(drawAnew);
  socket.on("close", () => resized.delete(drawAnew));

  const greeting = [
    { length: 12, answer: Buffer.from([1, 1]) },
    { length: 1, answer: bytes([4, 0]) },
    { length: 1, answer: serverInit("Velen Huts", size) },
  ];
  /** Takes one message off the front; false while it isn't whole. */
  const takeMessage = (): boolean => {
    const next = greeting[0];
    const kind = unread[0] ?? 0;
    const length =
      next?.length ?? LENGTHS[kind] ?? (kind === 2 ? 4 + 4 * wordAt(unread, 2) : 8 + Math.abs(longAt(unread, 4)));
    if (unread.length < length) return false;
    const message = unread.subarray(0, length);
    unread = unread.subarray(length);
    if (next) {
      greeting.shift();
      socket.send(next.answer);
    } else if (kind === 3) {
      isAwaited = true;
      if (message[1] === 0) isDrawn = false;
    } else if (kind === 5 && message[1] === 1 && isOnButton(wordAt(message, 2), wordAt(message, 4), size)) {
      tab.page = "booked";
      isDrawn = false;
    }
    draw();
    return true;
  };
  socket.on("message", (data) => {
    unread = Buffer.concat([unread, data as Buffer]);
    while (unread.length > 0 && takeMessage());
  });
  socket.send(Buffer.from("RFB 003.008\n"));
}

const wordAt = (buffer: Buffer, at: number) => (buffer.length >= at + 2 ? buffer.readUInt16BE(at) : 0);
const longAt = (buffer: Buffer, at: number) => (buffer.length >= at + 4 ? buffer.readInt32BE(at) : 0);
function isOnButton(x: number, y: number, size: ViewSize): boolean {
  const scale = scaleFor(size);
  const [left, top] = [(x + (DRAWN.width * scale - size.width) / 2) / scale, y / scale];
  return left > BUTTON.left && left < BUTTON.right && top > BUTTON.top && top < BUTTON.bottom;
}
