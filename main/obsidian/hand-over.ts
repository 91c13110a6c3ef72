import { randomBytes } from "node:crypto";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { onlyThisUser } from "#platform/common/only-this-user.ts";
import { constant, either, optional, readJson, record, text, whole } from "#shared/readers.ts";

/** What a vault needs to keep itself in step with a folder of the device. */
export type VaultPayload = {
  protocolVersion: 2;
  address: string;
  endpoints: { lan?: string; public?: string };
  username: "sync";
  password: string;
  autoRunEveryMilliseconds: 300_000;
  syncOnSaveAfterMilliseconds: 1000;
};
export type HandOverEnd = "taken" | "no-program" | "no-plugin" | "old-plugin" | "refused" | "cancelled";

const PROTOCOL = 2;
const MOST_ANSWER = 4096;
const result = either(
  record({ ok: constant(true), protocolVersion: optional(whole) }),
  record({ ok: constant(false), reason: optional(text(100)) }),
);

type Options = {
  payload: VaultPayload;
  /** Hands an address to the system; false when no program takes it. */
  open: (address: string) => Promise<boolean>;
  signal: AbortSignal;
  patienceMs?: number;
};

/**
 * Gives the payload to the plugin in the user's vault, once. The address that starts Obsidian stands in the process list
 * for everybody, so it names only a place on this computer and a ticket that is worth nothing after its first use.
 */
export async function handOver({ payload, open, signal, patienceMs = 60_000 }: Options): Promise<HandOverEnd> {
  const ticket = randomBytes(32).toString("base64url");
  const { promise: end, resolve } = Promise.withResolvers<HandOverEnd>();
  let isFetched = false;
  const server = createServer((request, response) => {
    const answer = (status: number, body = "") =>
      response.writeHead(status, { "content-type": "application/json", "cache-control": "no-store" }).end(body);
    // No page in a browser has any business here.
    if (request.url !== `/${ticket}` || request.headers.origin !== undefined) return void answer(404);
    if (request.method === "GET") {
      if (isFetched) return void answer(410);
      isFetched = true;
      return void answer(200, JSON.stringify(payload));
    }
    if (request.method !== "POST" || !isFetched) return void answer(405);
    let told = "";
    request.setEncoding("utf8").on("data", (part: string) => {
      told += part;
      if (told.length > MOST_ANSWER) request.destroy();
    });
    request.on("end", () => {
      answer(204);
      const said = readJson(told, result);
      resolve(!said?.ok ? "refused" : said.protocolVersion === PROTOCOL ? "taken" : "old-plugin");
    });
  });
  const onAbort = () => resolve("cancelled");
  signal.addEventListener("abort", onAbort);
  const late = setTimeout(() => resolve(isFetched ? "refused" : "no-plugin"), patienceMs);
  try {
    await new Promise<void>((listening, failed) => {
      onlyThisUser(server).once("error", failed).listen(0, "127.0.0.1", listening);
    });
    if (signal.aborted) return "cancelled";
    const { port } = server.address() as AddressInfo;
    const opened = open(`obsidian://morvane-tolv?port=${port}&ticket=${ticket}`).catch(() => false);
    // Some systems answer only when the program has ended.
    void opened.then((isOpen) => isOpen || isFetched || resolve("no-program"));
    return await end;
  } finally {
    clearTimeout(late);
    signal.removeEventListener("abort", onAbort);
    server.close();
    server.closeAllConnections();
  }
}
