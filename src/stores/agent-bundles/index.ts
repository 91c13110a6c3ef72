import { create } from "zustand";
import type { BuiltBundle, BundleError, FoundAgent } from "#shared/agent-bundles.ts";
import { snMatches } from "#shared/device-serial.ts";
import { isOneOf } from "#shared/readers.ts";
import { httpStatusOf, type LocalServerClient, LocalTransportError } from "#src/services/local-server/index.ts";
import { isUnclear } from "#src/services/local-server/settled.ts";
import { desktop } from "#src/utils/desktop.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { pause } from "#src/utils/pause.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { prepareFileTransferContext } from "../task-center/run-context.ts";
import { type Decision, followArrival, MOST_SILENT, type Wish } from "./arrival.ts";
import { arrivalsAt, forgetArrival, keepArrival } from "./open-arrivals.ts";
import { sendThroughCloud } from "./through-cloud.ts";

/** How far an agent of this computer has come on its way to the device. */
export type Move =
  | { step: "packing" }
  | { step: "ready"; bundle: BuiltBundle }
  | { step: "sending"; bundle: BuiltBundle; part: number }
  /** "asked": the device has an agent of that name. */
  | { step: "arriving" | "asked" | "stopping" }
  | { step: "done" }
  /** "unclear": the device has fallen silent, and may have it. */
  | { step: "failed"; reason: "packing" | "sending" | "arriving" | "unclear"; bundle?: BuiltBundle };

type State = { agents: readonly FoundAgent[]; moves: Readonly<Record<string, Move | undefined>> };
const START: State = { agents: [], moves: {} };
export const useAgentBundles = create<State>(() => START);
/** What the user wants of each agent that is on its way. */
const wishes = new Map<string, Wish>();
subscribeSessionEpochBoundary(() => {
  wishes.clear();
  useAgentBundles.setState(START, true);
});

const POLL_MS = 1000;

const put = (id: string, move: Move | undefined) =>
  useAgentBundles.setState(({ moves }) => ({ moves: { ...moves, [id]: move } }));
const moveOf = (id: string) => useAgentBundles.getState().moves[id];

class BundleFailure extends Error {}
class UnclearArrival extends Error {}
function taken<T extends { ok: true }>(answer: T | { ok: false; error: BundleError } | undefined): T {
  if (answer?.ok) return answer;
  throw new BundleFailure(answer?.error.message ?? "this page has no host");
}

/** The agents that can be packed here and that the connected device takes. */
export async function findAgents(deviceSn: string | null): Promise<void> {
  const list = desktop()?.agentBundles?.list;
  const client = getCurrentLocalServerClient();
  if (!list || !client || !snMatches(client.deviceSn, deviceSn)) return;
  const [found, device] = await Promise.all([list(), client.getAgentImportCapabilities()]);
  const isTaken = ({ source }: FoundAgent) => source === undefined || isOneOf<string>(device.sources, source);
  const agents = found.ok && isOneOf<string>(device.transports, "device") ? found.agents.filter(isTaken) : [];
  // What is over was for the device of that time.
  const isOver = (move: Move | undefined) => move?.step === "done" || (move?.step === "failed" && !move.bundle);
  useAgentBundles.setState(({ moves }) => ({
    agents,
    moves: Object.fromEntries(Object.entries(moves).filter(([, move]) => !isOver(move))),
  }));
  for (const { agentId, importId } of arrivalsAt(client.deviceSn))
    if (!wishes.has(agentId)) void goOn(client, agentId, importId);
}

/** Packs an agent. Nothing has left yet. */
export async function packAgent({ id, source }: FoundAgent): Promise<BuiltBundle | undefined> {
  put(id, { step: "packing" });
  try {
    const { bundle } = taken(await desktop()?.agentBundles?.build?.({ id, ...(source && { source }) }));
    put(id, { step: "ready", bundle });
    return bundle;
  } catch (error) {
    console.warn("[agent-bundles] an agent couldn't be packed:", error);
    put(id, { step: "failed", reason: "packing" });
    return undefined;
  }
}

export async function dropBundle(id: string): Promise<void> {
  const move = moveOf(id);
  put(id, undefined);
  if (move && "bundle" in move && move.bundle) await discard(move.bundle);
}
const discard = async ({ bundleId }: BuiltBundle) => desktop()?.agentBundles?.discard?.(bundleId);

/** Wherever it is by now. Its row tells in the end what the device has. */
export function stopAgent(id: string): void {
  const wish = wishes.get(id);
  const move = moveOf(id);
  if (!wish) return;
  wish.isStopped = true;
  put(id, { step: "stopping" });
  if (move?.step === "sending") void discard(move.bundle);
}

export function decideAgent(id: string, decision: Decision): void {
  const wish = wishes.get(id);
  if (!wish) return;
  wish.decision = decision;
  put(id, { step: "arriving" });
}

/** Sends a packed agent to the connected device. After a failure the same bundle can go again. */
export async function sendAgent(id: string, bundle: BuiltBundle): Promise<void> {
  const wish: Wish = { isStopped: false };
  wishes.set(id, wish);
  /** Another account, or another try, has nothing to do with this one. */
  const show = (move: Move | undefined) => wishes.get(id) === wish && put(id, move);
  show({ step: "sending", bundle, part: 0 });
  const off = desktop()?.agentBundles?.onProgress?.(({ bundleId, sentBytes, totalBytes }) => {
    if (bundleId === bundle.bundleId && moveOf(id)?.step === "sending")
      show({ step: "sending", bundle, part: sentBytes / Math.max(1, totalBytes) });
  });
  const client = getCurrentLocalServerClient();
  try {
    if (!client) throw new BundleFailure("no device is connected");
    const importId = (await throughCloud(client, bundle, wish)) ?? (await upload(client, bundle, wish));
    void discard(bundle);
    await seeArrival(client, id, importId, wish);
  } catch (error) {
    console.warn("[agent-bundles] an agent didn't reach the device:", error);
    if (error instanceof UnclearArrival) show({ step: "failed", reason: "unclear", bundle });
    else show(wish.isStopped ? undefined : { step: "failed", reason: "sending", bundle });
  } finally {
    off?.();
    if (wishes.get(id) === wish) wishes.delete(id);
  }
}

/** Follows what the device does with an agent that it has, and shows how that ends. */
async function seeArrival(client: LocalServerClient, id: string, importId: string, wish: Wish): Promise<void> {
  const show = (move: Move | undefined) => wishes.get(id) === wish && put(id, move);
  keepArrival(id, client.deviceSn, importId);
  if (!wish.isStopped) show({ step: "arriving" });
  const end = await followArrival(client, importId, wish, {
    onAsked: (isAsked) => {
      if (!wish.isStopped && !wish.decision) show({ step: isAsked ? "asked" : "arriving" });
    },
    pause: () => pause(POLL_MS),
  });
  if (end !== "unclear") forgetArrival(id, importId);
  const isTakenBack = wish.isStopped && end === "cancelled";
  if (end === "completed") show({ step: "done" });
  else show(isTakenBack ? undefined : { step: "failed", reason: end === "unclear" ? end : "arriving" });
}

/** The page that had brought it there has gone in the meantime. */
async function goOn(client: LocalServerClient, id: string, importId: string): Promise<void> {
  const wish: Wish = { isStopped: false };
  wishes.set(id, wish);
  const isForgotten = await client.getAgentImportJob(importId).then(
    () => false,
    (error: unknown) => httpStatusOf(error) === 404,
  );
  if (isForgotten) forgetArrival(id, importId);
  else await seeArrival(client, id, importId, wish);
  if (wishes.get(id) === wish) wishes.delete(id);
}

async function throughCloud(client: LocalServerClient, bundle: BuiltBundle, wish: Wish): Promise<string | undefined> {
  const { agentBundles: bridge, deviceConnections } = desktop() ?? {};
  const route = await deviceConnections?.currentRoute?.(client.deviceSn);
  return sendThroughCloud(client, bundle, wish, {
    isFar: route?.kind === "p2p",
    send: async (target) => taken(await bridge?.encryptAndUpload?.(target)).result,
    pause: () => pause(POLL_MS),
  });
}

async function upload(client: LocalServerClient, { bundleId, agentName }: BuiltBundle, wish: Wish): Promise<string> {
  const bridge = desktop()?.agentBundles;
  const { description } = taken(await bridge?.describe?.(bundleId));
  const { deviceSn, accessToken: token } = await prepareFileTransferContext(client);
  const begun = await client.beginAgentImportUpload({
    agent_name: agentName,
    plaintext_size: description.plaintextSizeBytes,
    plaintext_sha256: description.plaintextSha256,
    // Whether it takes the place of one that has come before is the user's to say.
    on_conflict: "ask",
  });
  const uploadId = String(begun["upload_id"]);
  const [chunkBytes, totalChunks] = [Number(begun["chunk_bytes"]), Number(begun["total_chunks"])];
  try {
    taken(await bridge?.uploadToDevice?.({ bundleId, deviceSn, uploadId, token, chunkBytes, totalChunks }));
    if (wish.isStopped) throw new BundleFailure("it was stopped");
    return await complete(client, uploadId);
  } catch (error) {
    // The device needn't keep what came so far: another try begins anew.
    client.discardAgentImportUpload(uploadId).catch(() => {});
    throw error;
  }
}

/** Of an upload that is whole already, the device names the job once more. So a lost answer is asked for again. */
async function complete(client: LocalServerClient, uploadId: string): Promise<string> {
  for (let silent = 0; silent < MOST_SILENT; silent++)
    try {
      const { import_id: importId } = await client.completeAgentImportUpload(uploadId);
      if (importId === undefined) throw new BundleFailure("the device named no import");
      return importId;
    } catch (error) {
      if (!(error instanceof LocalTransportError || isUnclear(error))) throw error;
      await pause(POLL_MS);
    }
  throw new UnclearArrival("the device doesn't say whether it has the agent");
}
