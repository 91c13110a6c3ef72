import { createHash, randomUUID } from "node:crypto";
import { count, filledText, optional, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../http/routes.ts";
import type { Cloud } from "./cloud.ts";
import { gatewayEnvelope, Refusal } from "./envelopes.ts";
import { family, pages, signedDeviceBearer } from "./families.ts";
import type { Account } from "./state.ts";

/** An encrypted agent that waits for its device. They don't outlive the cloud's process. */
type Transfer = {
  owner: string;
  sn: string;
  agentName: string;
  onConflict: string | undefined;
  sealed: Buffer;
  isWhole: boolean;
};
const kept = new WeakMap<Cloud, Map<string, Transfer>>();

function transfersOf(cloud: Cloud): Map<string, Transfer> {
  const transfers = kept.get(cloud) ?? new Map<string, Transfer>();
  kept.set(cloud, transfers);
  return transfers;
}

function require(cloud: Cloud, account: Account, id: string): Transfer {
  const transfer = transfersOf(cloud).get(id);
  if (transfer?.owner !== account.id) throw new Refusal("not_found", "TRANSFER_NOT_FOUND");
  return transfer;
}

const PATH = "/api/vorn/v1/agent-transfers";
const wanted = record({ device_sn: filledText(64), agent_name: filledText(256), on_conflict: optional(text(64)) });

export const agentTransfers = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  route("POST", PATH, wanted, ({ body }, { cloud, account }) => {
    const { sn } = cloud.devices.require(account, "sn", body.device_sn);
    const id = randomUUID();
    const about = { owner: account.id, sn, agentName: body.agent_name, onConflict: body.on_conflict };
    transfersOf(cloud).set(id, { ...about, sealed: Buffer.alloc(0), isWhole: false });
    return { transfer_id: id, upload: { url: `${cloud.url()}/sim/agents/${id}`, method: "PUT", headers: {} } };
  }),
  route(
    "POST",
    `${PATH}/:id/complete`,
    record({ cipher_sha256: filledText(64), cipher_size: count }),
    ({ params, body }, { cloud, account }) => {
      const transfer = require(cloud, account, params.id);
      const sha256 = createHash("sha256").update(transfer.sealed).digest("hex");
      if (sha256 !== body.cipher_sha256 || transfer.sealed.length !== body.cipher_size)
        throw new Refusal("unprocessable", "TRANSFER_DAMAGED");
      transfer.isWhole = true;
      return {};
    },
  ),
  route("DELETE", `${PATH}/:id`, noBody, ({ params }, { cloud, account }) => {
    require(cloud, account, params.id);
    transfersOf(cloud).delete(params.id);
    return {};
  }),
]);

export const agentStore = pages([
  routesOf<Cloud>()("PUT", "/sim/agents/:id", noBody, ({ params, bytes }, cloud) => {
    const transfer = transfersOf(cloud).get(params.id);
    if (!transfer) return { status: 403 };
    transfer.sealed = bytes;
    return { status: 200 };
  }),
]);

/** What a device fetches, once. */
export function takeAgentTransfer(cloud: Cloud, sn: string, id: string): Transfer | undefined {
  const transfer = transfersOf(cloud).get(id);
  if (transfer?.sn !== sn || !transfer.isWhole) return undefined;
  transfersOf(cloud).delete(id);
  return transfer;
}
