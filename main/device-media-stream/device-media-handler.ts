import type { IncomingMessage } from "node:http";
import type { RoutedDevice } from "../device/send-device-request.ts";
import { readBoundedBytes } from "../read-bounded-bytes.ts";
import { parseDeviceMediaUrl } from "./media-address.ts";
import { openOnRoute, openUpstream, type OpenOptions } from "./open-on-route.ts";
import { isPlaylist, LONGEST_PLAYLIST, withRelativeAddresses } from "./playlist.ts";
import { resumedBody } from "./resumed-body.ts";
import { resumePlanFor } from "./resume-plan.ts";

type Options = Partial<OpenOptions> & {
  deviceOf: (sn: string) => RoutedDevice | undefined;
  openBudgetMs?: number;
  resumeBudgetMs?: number;
  idleTimeoutMs?: number;
};

const SENT_ON = ["range", "if-range", "accept"];
const SENT_BACK =
  "content-type content-length content-range accept-ranges etag last-modified cache-control x-play-mode".split(" ");
/** The address carries its own token and the host adds nothing to it, so any origin may read the answer. */
const ANY_ORIGIN = {
  "access-control-allow-origin": "*",
  "access-control-expose-headers": "content-length, content-range, accept-ranges, content-type, x-play-mode",
};
/** These addresses lie below the pages' own origin. What stands there is shown, and never runs. */
const NEVER_RUNS = { "x-content-type-options": "nosniff", "content-security-policy": "sandbox; script-src 'none'" };
const asShown = (type = "application/octet-stream") => (/script|html/i.test(type) ? "text/plain" : type);

/** Answers media addresses with the device's own bytes, over whatever way leads to it at the moment. */
export function createDeviceMediaHandler({
  deviceOf,
  open = openUpstream,
  openBudgetMs = 35_000,
  resumeBudgetMs = 60_000,
  idleTimeoutMs = 20_000,
  headersTimeoutMs = 30_000,
}: Options): (request: Request) => Promise<Response> {
  return async ({ url, method, headers, signal }) => {
    const asked = parseDeviceMediaUrl(url);
    if (!asked) return textAnswer(400, "Invalid device media address");
    if (method !== "GET" && method !== "HEAD") return textAnswer(405, "Method not allowed", { allow: "GET, HEAD" });
    const device = deviceOf(asked.sn);
    if (!device) return textAnswer(404, "Unknown device");

    const openAt = (more: Record<string, string>, budgetMs: number) =>
      openOnRoute(device, asked.pathWithQuery, method, { ...more, "accept-encoding": "identity" }, signal, budgetMs, {
        open,
        headersTimeoutMs,
      });
    const sent = SENT_ON.flatMap((name) => {
      const value = headers.get(name);
      return value === null ? [] : [[name, value] as const];
    });
    let opened;
    try {
      opened = await openAt(Object.fromEntries(sent), openBudgetMs);
    } catch {
      return textAnswer(504, "Device media route unavailable");
    }

    let { route } = opened;
    const { upstream } = opened;
    const status = upstream.statusCode ?? 502;
    const sentOn = sentBack(upstream);
    const head: Record<string, string> = {
      ...sentOn,
      "content-type": asShown(sentOn["content-type"]),
      ...ANY_ORIGIN,
      ...NEVER_RUNS,
    };
    if (method === "HEAD" || status === 204 || status === 304) {
      upstream.resume();
      return new Response(null, { status, headers: head });
    }
    const body = resumedBody(upstream, {
      plan: resumePlanFor(upstream),
      idleTimeoutMs,
      reopen: async (at, { end, validator }, budgetMs) => {
        const next = await openAt({ range: `bytes=${at}-${end}`, "if-range": validator }, budgetMs);
        route = next.route;
        return next.upstream;
      },
      resumeBudgetMs,
      onLife: () => {
        if (route.kind === "lan") device.heardOnLan?.();
      },
    });
    const hold = () => (route.kind === "lan" ? device.pool.useLan() : undefined);
    const response = new Response(streamOf(body, hold), { status, headers: head });
    const { pathname } = new URL(url);
    return status === 200 && isPlaylist(pathname, head["content-type"]) ? playlistAnswer(response, pathname) : response;
  };
}

/** The way is in use only while somebody waits for the next piece: a film can stand still for hours. */
const streamOf = (chunks: AsyncGenerator<Uint8Array<ArrayBuffer>>, hold: () => (() => void) | undefined) =>
  new ReadableStream<Uint8Array<ArrayBuffer>>({
    pull: async (controller) => {
      const end = hold();
      const { done, value } = await chunks.next().finally(end);
      if (done) controller.close();
      else controller.enqueue(value);
    },
    cancel: async () => {
      await chunks.return(undefined);
    },
  });

async function playlistAnswer(response: Response, path: string): Promise<Response> {
  const { headers } = response;
  headers.delete("content-length");
  const playlist = new TextDecoder().decode(await readBoundedBytes(response, LONGEST_PLAYLIST));
  return new Response(withRelativeAddresses(playlist, path), { headers });
}

function sentBack({ headers }: IncomingMessage): Record<string, string> {
  return Object.fromEntries(
    SENT_BACK.flatMap((name) => {
      const [value] = [headers[name]].flat();
      return value === undefined ? [] : [[name, value]];
    }),
  );
}

const textAnswer = (status: number, text: string, more: Record<string, string> = {}): Response =>
  new Response(text, { status, headers: { ...ANY_ORIGIN, "content-type": "text/plain; charset=utf-8", ...more } });
