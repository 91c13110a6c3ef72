import type { Clipboard } from "../desktop/desktop.ts";
import type { XServer } from "./x-server.ts";

const PROPERTY_CHANGE = 1 << 22;
/** The answer to a wish for what was copied, and to others' wishes for what we have. */
const [SELECTION_REQUEST, SELECTION_ANSWER] = [30, 31];
const PATIENCE = 1000;

/** Password managers add these to what they copy. */
const SECRET_MARKS = ["x-kde-passwordManagerHint", "application/x-nspasteboard-concealed-type"];

type Wish = { requestor: number; selection: number; target: number; property: number; time: number };

/** What was copied in any program. */
export async function xClipboard(server: XServer): Promise<Clipboard> {
  const fixes = await server.extension("fixes");
  const [clipboard, utf8, png, targets, place] = await Promise.all(
    ["CLIPBOARD", "UTF8_STRING", "image/png", "TARGETS", "MORVANE_COPIED"].map((name) => server.atom(name)),
  );
  const marks = await Promise.all(SECRET_MARKS.map((name) => server.atom(name)));
  const own = server.newId();
  await server.ask("CreateWindow", own, server.root, 0, 0, 1, 1, 0, 0, 0, 0, { eventMask: PROPERTY_CHANGE });
  const listeners = new Set<() => void>();
  let revision = 0;
  let written: string | undefined;
  let waiting: ((property: number) => void) | undefined;

  const answer = async ({ requestor, selection, target, property, time }: Wish) => {
    const text = written;
    const kind = target === targets ? await server.atom("ATOM") : target;
    const content =
      target === targets
        ? Buffer.from(Uint32Array.of(targets ?? 0, utf8 ?? 0).buffer)
        : target === utf8 && text !== undefined
          ? Buffer.from(text)
          : undefined;
    if (content) await server.ask("ChangeProperty", 0, requestor, property, kind, target === targets ? 32 : 8, content);
    const told = { name: "SelectionNotify", requestor, selection, target, property: content ? property : 0, time };
    await server.ask("SendEvent", requestor, 0, 0, told);
  };
  server.on((event) => {
    if (event.type === SELECTION_ANSWER) waiting?.(event["property"] as number);
    else if (event.type === SELECTION_REQUEST) void answer(event as unknown as Wish).catch(() => {});
    else if (event.type === fixes.firstEvent) {
      revision++;
      for (const listener of listeners) listener();
    }
  });
  fixes["SelectSelectionInput"]?.(own, clipboard, 1);

  let turn: Promise<unknown> = Promise.resolve();
  const read = (target: number | undefined): Promise<Buffer | undefined> => {
    const asked = turn.then(async () => {
      const told = new Promise<number>((resolve) => {
        waiting = resolve;
        setTimeout(resolve, PATIENCE, 0);
      });
      await server.ask("ConvertSelection", own, clipboard, target, place, 0);
      return (await told) === 0 ? undefined : server.property(own, "MORVANE_COPIED");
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
    onChanged: (listener) => {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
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
