import { count, flag, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, endpoint, type Endpoint } from "../device.ts";
import { ok, refusal } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

type Switch = { enabled: boolean; revision: number };
const ACCOUNTS = "/api/v1/connectors/account-usage";

const switches = rememberedFor("use of accounts", () => new Map<string, Switch>());
const switchOf = (device: Device, id: string): Switch => switches(device).get(id) ?? { enabled: true, revision: 0 };

/** The accounts of the owner, and whether the agents of this device may use them. */
export const accountsOnDevice = (device: Device) =>
  (device.cloud.connectionsOf?.(device.sn) ?? []).map(({ id, service, status, owner }) => {
    const { enabled, revision } = switchOf(device, id);
    const usable = enabled && status === "active";
    return { connection_id: id, provider_id: service, enabled, usable, revision, status, owner };
  });
const usageOf = (device: Device) =>
  accountsOnDevice(device).map(({ status: _status, owner: _owner, ...usage }) => usage);

/** Which of the owner's accounts with outside services the agents of this device may use. */
export const accountUsageEndpoints: Endpoint[] = [
  endpoint("GET", ACCOUNTS, noBody, (_asked, device) =>
    ok({ capability: "connector.account_usage.v1", accounts: usageOf(device) }),
  ),
  endpoint(
    "PATCH",
    `${ACCOUNTS}/:id`,
    record({ enabled: flag, expected_revision: count }),
    ({ params, body }, device) => {
      const { revision } = switchOf(device, params.id);
      if (revision !== body.expected_revision) return refusal(409, "changed meanwhile", { type: "conflict" });
      switches(device).set(params.id, { enabled: body.enabled, revision: revision + 1 });
      const saved = usageOf(device).find(({ connection_id }) => connection_id === params.id);
      return saved ? ok(saved) : refusal(404, "no such account", { type: "not_found" });
    },
  ),
];
