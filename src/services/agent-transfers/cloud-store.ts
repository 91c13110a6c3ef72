import { dictionary, filledText, or, type ReadBy, record, text } from "#shared/readers.ts";
import { vornAuthedQcapJSON } from "../account/index.ts";

const PATH = "/api/vorn/v1/agent-transfers";

const place = record({
  transfer_id: filledText(256),
  upload: record({
    url: filledText(8192),
    method: or(text(16), "PUT"),
    headers: or(dictionary(text(8192), 64), {}),
  }),
});
/** Where an encrypted agent can wait for its device. */
export type StorePlace = ReadBy<typeof place>;

type Wished = { deviceSn: string; agentName: string; onConflict: "ask" };

export async function beginAgentTransfer({ deviceSn, agentName, onConflict }: Wished): Promise<StorePlace> {
  const body = { device_sn: deviceSn, agent_name: agentName, on_conflict: onConflict };
  const read = place(await vornAuthedQcapJSON("POST", PATH, { body }));
  if (!read) throw new Error("the cloud names no place for an agent");
  return read;
}

/** From now on the device may fetch it. */
export const completeAgentTransfer = (id: string, cipher: { sha256: string; size: number }): Promise<unknown> =>
  vornAuthedQcapJSON("POST", `${PATH}/${encodeURIComponent(id)}/complete`, {
    body: { cipher_sha256: cipher.sha256, cipher_size: cipher.size },
  });

export const dropAgentTransfer = (id: string): Promise<unknown> =>
  vornAuthedQcapJSON("DELETE", `${PATH}/${encodeURIComponent(id)}`);
