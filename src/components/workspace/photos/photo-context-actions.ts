import {
  constant,
  either,
  finite,
  flag,
  mapped,
  matching,
  nullable,
  oneOf,
  record,
  wholeList,
  type ReadBy,
} from "#shared/readers.ts";
import { withinTime } from "#shared/within-time.ts";
import { windowChannel } from "#src/utils/window-channel.ts";
import { ownLife } from "#src/utils/session/index.ts";

const REQUEST_MS = 10_000;
/** As many as a message takes. */
export const MOST_TARGETS = 16;

/** Never an address and never a way out of a folder. The pattern leaves out control characters and the backslash. */
const path = mapped(matching(/^[ -[\]-\u{10ffff}]+$/u), (path) =>
  path.includes("://") || path.split("/").includes("..") ? undefined : path,
);
const media = record({
  path,
  name: matching(/./su, 1024),
  fileType: either(constant(1), constant(2)),
  isDir: constant(false),
});
const contextRequest = record({
  action: oneOf("context", "chat"),
  deviceSn: matching(/./su, 512),
  /** The account that asks. */
  principal: matching(/./su, 2048),
  sessionEpoch: matching(/^\d+$/u, 64),
  target: media,
  targets: mapped(wholeList(media, MOST_TARGETS), (targets) => (targets.length > 0 ? targets : undefined)),
  /** Some were left out already. */
  truncated: flag,
});
const id = matching(/./su, 128);
const question = record({ kind: constant("request"), id, expiresAt: finite, request: contextRequest });
const response = record({ kind: constant("response"), id, handled: nullable(flag) });

/** Another window, or the photo preview, wants a photo shown in its folder or taken into a chat. */
export type PhotoContextRequest = ReadBy<typeof contextRequest>;
/**
 * Answers whether the request was carried out; nothing when its user wanted to stay where they were. Whoever has to ask them
 * first says so by `asksUser`, because another window doesn't wait so long.
 */
export type PhotoContextHandler = (request: PhotoContextRequest, asksUser: () => void) => Promise<boolean | undefined>;

const windows = windowChannel<ReadBy<typeof question> | ReadBy<typeof response>>("morvane_photo_actions");
let handler: PhotoContextHandler | undefined;

async function carriedOut(by: PhotoContextHandler, request: PhotoContextRequest, asksUser = () => {}) {
  try {
    return await by(request, asksUser);
  } catch {
    return false;
  }
}

async function askOtherWindows(request: PhotoContextRequest): Promise<boolean | undefined> {
  const asked = crypto.randomUUID();
  const answer = Promise.withResolvers<boolean | undefined>();
  const stop = windows.hear((message) => {
    const told = response(message);
    if (told?.id === asked) answer.resolve(told.handled ?? undefined);
  });
  try {
    windows.tell({ kind: "request", id: asked, expiresAt: Date.now() + REQUEST_MS, request });
    return await withinTime(REQUEST_MS, answer.promise, () => new Error("no window answered"));
  } catch {
    return false;
  } finally {
    stop();
  }
}

/** Carries photo actions to the workspace: to that of this window, or else to the main window's. */
export const photoContextActions = {
  register(own: PhotoContextHandler, { fromOtherWindows }: { fromOtherWindows: boolean }): () => void {
    handler = own;
    const { isOver, end } = ownLife();
    const answer = async (message: unknown) => {
      const asked = question(message);
      const left = asked ? asked.expiresAt - Date.now() : -1;
      if (!asked || left < 0 || left > REQUEST_MS) return;
      const tell = (handled?: boolean) => {
        if (!isOver()) windows.tell({ kind: "response", id: asked.id, handled: handled ?? null });
      };
      tell(await carriedOut(own, asked.request, tell));
    };
    const stop = fromOtherWindows ? windows.hear((message) => void answer(message)) : undefined;
    return () => {
      end();
      stop?.();
      if (handler === own) handler = undefined;
    };
  },
  async request(given: PhotoContextRequest): Promise<boolean | undefined> {
    const request = contextRequest(given);
    if (!request) return false;
    return handler ? carriedOut(handler, request) : askOtherWindows(request);
  },
};
