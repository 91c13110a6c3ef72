import { Listeners } from "#shared/listeners.ts";
import type { Clipboard } from "../desktop/desktop.ts";
import type { XServer } from "./x-server.ts";

const PROPERTY_CHANGE = 1 << 22;
/** The answer to a wish for what was copied, and to others' wishes for what we have. */
const [SELECTION_REQUEST, SELECTION_ANSWER] = [30, 31];
const PATIENCE = 1000;
/** Larger contents come and go in pieces. */
const PIECE = 200_000;
const MOST_BYTES = 100_000_000;
const [REPLACE, APPEND] = [0, 2];

/** Password managers add these to what they copy. */
const SECRET_MARKS = ["x-kde-passwordManagerHint", "application/x-nspasteboard-concealed-type"];

type Wish = { requestor: number; selection: number; target: number; property: number; time: number };

/** What was copied in any program. */
export async function xClipboard(server: XServer): Promise<Clipboard> {
  const fixes = await server.extension("fixes");
  const [clipboard, utf8, png, targets, place, inPieces] = await Promise.all(
    ["CLIPBOARD", "UTF8_STRING", "image/png", "TARGETS", "MORVANE_COPIED", "INCR"].map((name) => server.atom(name)),
  );
  const marks = await Promise.all(SECRET_MARKS.map((name) => server.atom(name)));
  const own = server.newId();
  await server.ask("CreateWindow", own, server.root, 0, 0, 1, 1, 0, 0, 0, 0, { eventMask: PROPERTY_CHANGE });
  const listeners = new Listeners();
  let revision = 0;
  let written: string | undefined;
  let waiting: { target: number | undefined; answer: (property: number) => void } | undefined;
  /** How often a value was put where we take it from. */
  let values = 0;
  let onValue = () => {};

  const answer = async ({ requestor, selection, target, property, time }: Wish) => {
    const text = written;
    const kind = target === targets ? await server.atom("ATOM") : target;
    const content =
      target === targets
        ? Buffer.from(Uint32Array.of(targets ?? 0, utf8 ?? 0).buffer)
        : target === utf8 && text !== undefined
          ? Buffer.from(text)
          : undefined;
    if (content) {
      const put = (how: number, piece: Buffer) =>
        server.ask("ChangeProperty", how, requestor, property, kind, target === targets ? 32 : 8, piece);
      await put(REPLACE, content.subarray(0, PIECE));
      for (let at = PIECE; at < content.length; at += PIECE) await put(APPEND, content.subarray(at, at + PIECE));
    }
    const told = { name: "SelectionNotify", requestor, selection, target, property: content ? property : 0, time };
    await server.ask("SendEvent", requestor, 0, 0, told);
  };
  server.on((event) => {
    if (event.type === SELECTION_ANSWER) {
      if (event["target"] === waiting?.target) waiting?.answer(event["property"] as number);
    } else if (event.name === "PropertyNotify" && event["wid"] === own && event["state"] === 0) {
      values++;
      onValue();
    } else if (event.type === SELECTION_REQUEST) void answer(event as unknown as Wish).catch(() => {});
    else if (event.type === fixes.firstEvent) {
      revision++;
      listeners.tell();
    }
  });
  fixes["SelectSelectionInput"]?.(own, clipboard, 1);

  /** What lies there for us. Whoever put it waits until it is gone. */
  const take = () => server.ask<{ type: number; data: Buffer }>("GetProperty", 1, own, place, 0, 0, MOST_BYTES / 4);
  const takeAll = async (): Promise<Buffer | undefined> => {
    let before = values;
    const first = await take();
    if (first.type !== inPieces) return first.data;
    const pieces: Buffer[] = [];
    for (let bytes = 0; bytes < MOST_BYTES;) {
      const isThere = await new Promise<boolean>((resolve) => {
        onValue = () => values > before && resolve(true);
        onValue();
        setTimeout(resolve, PATIENCE, false);
      });
      if (!isThere) return undefined;
      before = values;
      const { data } = await take();
      if (!data.length) return Buffer.concat(pieces);
      pieces.push(data);
      bytes += data.length;
    }
    return undefined;
  };

  let turn: Promise<unknown> = Promise.resolve();
  const read = (target: number | undefined): Promise<Buffer | undefined> => {
    const asked = turn.then(async () => {
      const told = new Promise<number>((resolve) => {
        waiting = { target, answer: resolve };
        setTimeout(resolve, PATIENCE, 0);
      });
      await server.ask("ConvertSelection", own, clipboard, target, place, 0);
      return (await told) === 0 ? undefined : takeAll();
    });
    turn = asked.catch(() => {});
    return asked;
  };
  const isSecret = async () => {
    const offered = (await read(targets)) ?? Buffer.alloc(0);
    return marks.some((mark) => {
      for (let at = 0; at + 4 <= offered.length; at += 4) if (offered.readUInt32LE(at) === mark) return true;
      return false;
    });
  };
  return {
    revision: () => revision,
    onChanged: listeners.add,
    text: async () => ((await isSecret()) ? undefined : (await read(utf8))?.toString()),
    png: async () => {
      if (await isSecret()) return undefined;
      const picture = await read(png);
      return picture?.length ? picture : undefined;
    },
    write: async (text) => {
      written = text;
      await server.ask("SetSelectionOwner", own, clipboard, 0);
      return (await server.ask<number>("GetSelectionOwner", clipboard)) === own;
    },
  };
}
