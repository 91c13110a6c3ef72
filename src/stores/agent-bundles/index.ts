import { create } from "zustand";
import type { BuiltBundle, BundleError, FoundAgent } from "#shared/agent-bundles.ts";
import { snMatches } from "#shared/device-serial.ts";
import { isOneOf } from "#shared/readers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { desktop } from "#src/utils/desktop.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { prepareFileTransferContext } from "../task-center/run-context.ts";

/** How far an agent of this computer has come on its way to the device. */
export type Move =
  | { step: "packing" }
  | { step: "ready"; bundle: BuiltBundle }
  | { step: "sending"; bundle: BuiltBundle; part: number }
  | { step: "arriving" }
  | { step: "done" }
  | { step: "failed"; reason: "packing" | "sending" | "arriving"; bundle?: BuiltBundle };

type State = { agents: readonly FoundAgent[]; moves: Readonly<Record<string, Move | undefined>> };
const START: State = { agents: [], moves: {} };
export const useAgentBundles = create<State>(() => START);
subscribeSessionEpochBoundary(() => useAgentBundles.setState(START, true));

const POLL_MS = 1000;
const MOST_SILENT_POLLS = 30;

const put = (id: string, move: Move | undefined) =>
  useAgentBundles.setState(({ moves }) => ({ moves: { ...moves, [id]: move } }));
const moveOf = (id: string) => useAgentBundles.getState().moves[id];

class BundleFailure extends Error {}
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

/** Also in the midst of sending. */
export async function dropBundle(id: string): Promise<void> {
  const move = moveOf(id);
  put(id, undefined);
  if (move && "bundle" in move && move.bundle) await desktop()?.agentBundles?.discard?.(move.bundle.bundleId);
}

/** Whether the copy takes the place of the one that this agent has there already. */
type AskReplace = () => Promise<boolean>;

/** Sends a packed agent to the connected device. After a failure the same bundle can go again. */
export async function sendAgent(id: string, bundle: BuiltBundle, mayReplace: AskReplace): Promise<void> {
  const isStill = () => moveOf(id)?.step === "sending";
  put(id, { step: "sending", bundle, part: 0 });
  const off = desktop()?.agentBundles?.onProgress?.(({ bundleId, sentBytes, totalBytes }) => {
    if (bundleId === bundle.bundleId && isStill())
      put(id, { step: "sending", bundle, part: sentBytes / Math.max(1, totalBytes) });
  });
  const client = getCurrentLocalServerClient();
  try {
    if (!client) throw new BundleFailure("no device is connected");
    const importId = await upload(client, bundle);
    if (!isStill()) return;
    put(id, { step: "arriving" });
    void desktop()?.agentBundles?.discard?.(bundle.bundleId);
    put(
      id,
      (await hasArrived(client, importId, mayReplace)) ? { step: "done" } : { step: "failed", reason: "arriving" },
    );
  } catch (error) {
    console.warn("[agent-bundles] an agent didn't reach the device:", error);
    if (isStill()) put(id, { step: "failed", reason: "sending", bundle });
  } finally {
    off?.();
  }
}

async function upload(client: LocalServerClient, { bundleId, agentName }: BuiltBundle): Promise<string> {
  const bridge = desktop()?.agentBundles;
  const { description } = taken(await bridge?.describe?.(bundleId));
  const { deviceSn, accessToken: token } = await prepareFileTransferContext(client);
  const begun = await client.beginAgentImportUpload({
    agent_name: agentName,
    on_conflict: "ask",
    plaintext_size: description.plaintextSizeBytes,
    plaintext_sha256: description.plaintextSha256,
  });
  const uploadId = String(begun["upload_id"]);
  const [chunkBytes, totalChunks] = [Number(begun["chunk_bytes"]), Number(begun["total_chunks"])];
  try {
    taken(await bridge?.uploadToDevice?.({ bundleId, deviceSn, uploadId, token, chunkBytes, totalChunks }));
    const { import_id: importId } = await client.completeAgentImportUpload(uploadId);
    if (importId === undefined) throw new BundleFailure("the device named no import");
    return importId;
  } catch (error) {
    // The device needn't keep what came so far: another try begins anew.
    client.discardAgentImportUpload(uploadId).catch(() => {});
    throw error;
  }
}

/** Waits until the device has unpacked it. */
async function hasArrived(client: LocalServerClient, importId: string, mayReplace: AskReplace): Promise<boolean> {
  const decisionKey = crypto.randomUUID();
  let decision: "replace" | "keep_both" | undefined;
  for (let silent = 0; silent < MOST_SILENT_POLLS;) {
    try {
      const { status } = await client.getAgentImportJob(importId);
      if (status === "completed") return true;
      if (status === "failed" || status === "cancelled") return false;
      if (status === "waiting_for_decision") {
        decision ??= (await mayReplace()) ? "replace" : "keep_both";
        // oxlint-disable-next-line no-await-in-loop -- the device goes on with the answer
        await client.decideAgentImport(importId, { decision }, decisionKey);
      }
      silent = 0;
    } catch {
      silent++;
    }
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
  return false;
}
