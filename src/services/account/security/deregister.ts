import { isRecord } from "#shared/readers.ts";
import { badAnswer } from "../auth-proxy-error.ts";
import { vornAuthedQcapJSONWithStatus } from "../gateway-calls.ts";

const PATH = "/api/vorn/v1/account/deregister/confirm";

/** Deletes the account after its owner was verified. "accepted": the cloud does it later. */
export async function deregisterConfirm(flowId: string): Promise<{ state: "accepted" | "done"; ok: true }> {
  const { status, data } = await vornAuthedQcapJSONWithStatus(
    "POST",
    PATH,
    { body: { flow_id: flowId } },
    (status) => status === 202,
  );
  if (status === 202) return { state: "accepted", ok: true };
  if (isRecord(data) && data["ok"] === true) return { state: "done", ok: true };
  throw badAnswer("DELETION_NOT_CONFIRMED", "account deletion confirmation did not return ok=true", status);
}
