import {
  count,
  filledText,
  finite,
  flag,
  list,
  mapped,
  matching,
  oneOf,
  optional,
  or,
  plainRecord,
  record,
  text,
  type ReadBy,
} from "../readers.ts";
import { routeKind } from "../device-route.ts";
import { pageFailure } from "./operational-failure.ts";
import { plainWords } from "./plain-words.ts";

const MOST_FRAMES = 40;
const MOST_CAUSES = 3;
const FUNCTION = /^[\w$<>.#]{1,100}$/;
/** A file of the application itself, below its folder. */
const FILE = /^(?:node:)?[\w-][\w./-]{0,200}$/;

const frame = record({
  function: optional(matching(FUNCTION, 100)),
  file: matching(FILE, 208),
  line: count,
  column: count,
});
/** Where a piece of the application's own code stood. */
export type Frame = ReadBy<typeof frame>;

const TYPE = /^(?:[A-Z][A-Za-z]{0,60})?(?:Error|Exception)$/;
const thrown = record({
  type: matching(TYPE, 80),
  message: mapped(text(8000), plainWords),
  frames: list(frame, MOST_FRAMES),
});
export type Thrown = ReadBy<typeof thrown>;

const phase = oneOf(
  "idle",
  "discovering",
  "connecting_lan",
  "connecting_p2p",
  "connecting_cloud",
  "connected",
  "reconnecting",
  "failed",
);
/** What a page tells of a failure. The host reads it anew: nothing else gets through, whatever the page is made to say. */
export const pageReport = record({
  id: matching(/^[0-9a-f]{32}$/, 32),
  at: finite,
  errors: list(thrown, MOST_CAUSES),
  /** Where the components stood around the one that couldn't be drawn. */
  components: or(list(frame, MOST_FRAMES), []),
  failure: optional(
    mapped(
      record({
        operation: filledText(64),
        stage: filledText(64),
        reason: filledText(64),
        details: optional(plainRecord),
      }),
      pageFailure,
    ),
  ),
  deviceSn: optional(matching(/^[A-Z0-9]{6,32}$/, 32)),
  connection: optional(
    record({
      phase,
      mode: optional(routeKind),
      socket: optional(oneOf("connecting", "connected", "disconnected", "error")),
    }),
  ),
});
export type PageReport = ReadBy<typeof pageReport>;

/** Whether reports may leave, and since which change. */
export const consentSnapshot = record({ enabled: flag, revision: count });
export type ConsentSnapshot = ReadBy<typeof consentSnapshot>;
/** Who has agreed. The account is an opaque id; nothing by which anybody could be reached. */
export const reporter = record({
  accountId: matching(/^[\w-]{1,128}$/, 128),
  edition: oneOf("cn", "global"),
  accountRegion: oneOf("cn", "global"),
});
export type Reporter = ReadBy<typeof reporter>;

/** The frames of a stack that belong to the application. `fileOf` names a file of it, and nothing else. */
export function framesOf(stack: string, fileOf: (address: string) => string | undefined): Frame[] {
  const frames: Frame[] = [];
  for (const line of stack.split("\n")) {
    const found = /^\s*at (?:(.{1,300}?) \()?(\S+?):(\d+):(\d+)\)?$/.exec(line);
    const file = found?.[2] && fileOf(found[2]);
    if (!found || !file || !FILE.test(file)) continue;
    // "as x" names what it was called by, which may be a word of the user's.
    const name = found[1]?.replace(/^(?:async |new )+/, "").replace(/ \[as .*$/, "");
    const isName = name !== undefined && FUNCTION.test(name);
    frames.push({ ...(isName && { function: name }), file, line: Number(found[3]), column: Number(found[4]) });
    if (frames.length === MOST_FRAMES) break;
  }
  return frames;
}

const typeOf = ({ name }: Error): string => (TYPE.test(name) ? name : "Error");

/** An error and what it came from, without a word that could be somebody's. */
export function thrownBy(error: unknown, fileOf: (address: string) => string | undefined): Thrown[] {
  const all: Thrown[] = [];
  let next = error;
  while (all.length < MOST_CAUSES && next !== undefined && next !== null) {
    if (!(next instanceof Error)) {
      // Whatever was thrown in place of an error may hold anything.
      all.push({ type: "NoError", message: "", frames: [] });
      break;
    }
    const { message, stack = "", cause } = next;
    const at = message ? stack.indexOf(message) : -1;
    const calls = at < 0 ? stack : stack.slice(at + message.length);
    all.push({ type: typeOf(next), message: plainWords(message), frames: framesOf(calls, fileOf) });
    next = cause;
  }
  return all;
}
