import { hostedIMCloudWrite } from "#src/services/im-channel/hosted-cloud.ts";
import { type HostedCleanupRequest, httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import type { HostedCleanupEnd } from "#src/utils/im-channel/hosted/answers.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { clearReceipt, openSlots, readReceipt } from "./receipts.ts";

const LACKING: readonly unknown[] = [404, 405];

/** Nobody knows yet whether the cloud has let go. */
export class HostedLetGoError extends Error {}

/**
 * Has the cloud let go of what it holds for an agent, and then the device. Undefined when the device is too old for that and
 * nothing can be left at the cloud; then the device deletes by itself.
 */
export async function letGoOfHosted(
  client: LocalServerClient,
  request: HostedCleanupRequest,
): Promise<HostedCleanupEnd | undefined> {
  const account = tokenStorage.getUserSub() ?? "";
  const open = openSlots(account, client.deviceSn).filter(
    ({ agentId }) => request.agent_id === undefined || agentId === request.agent_id,
  );
  let targets;
  try {
    ({ targets } = await client.prepareHostedCleanup(request));
  } catch (error) {
    if (LACKING.includes(httpStatusOf(error)) && !open.length) return undefined;
    throw error;
  }
  const told = await hostedIMCloudWrite(client.deviceSn, "/cleanup", { targets });
  const results = (told as { results?: unknown } | undefined)?.results ?? [];
  const end = await client.completeHostedCleanup(targets, results);
  if (!end.completed || end.outcome === "disconnect_retry_required") throw new HostedLetGoError();
  for (const slot of open) {
    const receipt = readReceipt(slot);
    if (typeof receipt === "object" && targets.some(({ binding_id: id }) => id === receipt.bindingId))
      await clearReceipt(slot, receipt);
  }
  return end;
}
