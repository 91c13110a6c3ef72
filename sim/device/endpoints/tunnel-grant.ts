import { count, filledText, flag, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

const GRANT = "/api/v1/channel/tunnel-grant";
export const TUNNEL_DOMAIN = "tunnel.sim-cloud.example";

/** With which right the device can be reached from anywhere; revision 0 is none. */
export const tunnelGrantOf = rememberedFor("tunnel", () => ({
  revision: 0,
  region: "",
  needsRepair: false,
  /** Set-ups whose codes lead a phone here from anywhere. */
  lent: new Set<string>(),
}));

const stateOf = (device: Device) => {
  const { revision, region, needsRepair } = tunnelGrantOf(device);
  const slug = device.sn.toLowerCase();
  const address = { base_url: `https://${slug}.${TUNNEL_DOMAIN}/dav`, slug, region };
  const ready = revision > 0;
  return ok({
    capability: "device_tunnel_grant_v1",
    ready,
    revision,
    repair_required: needsRepair,
    ...(ready && address),
  });
};

const authorization = record({
  protocol: filledText(),
  token: filledText(),
  timestamp: text(),
  nonce: filledText(),
  signature: filledText(),
  authorization: filledText(),
});

/** Older devices leave all of this to the client. */
export const tunnelGrantEndpoints: Endpoint[] = [
  endpoint("GET", `${GRANT}/state`, noBody, (_, device) =>
    device.clientAccess ? stateOf(device) : notFound("not found"),
  ),
  endpoint(
    "POST",
    `${GRANT}/ensure`,
    record({ device_sn: filledText(), region: text(), authorization, expected_revision: optional(count) }),
    ({ body }, device) => {
      const bearer = /^Bearer (.+)$/.exec(body.authorization.authorization)?.[1];
      if (device.cloud.checkBearer(bearer, device.sn).verdict !== "owner")
        return refusal(403, "TUNNEL_GRANT_AUTHORIZATION_REQUIRED");
      const grant = tunnelGrantOf(device);
      const replaces = body.expected_revision;
      if (replaces !== undefined && replaces !== grant.revision) return refusal(409, "another grant holds by now");
      if (grant.revision === 0 || replaces !== undefined)
        Object.assign(grant, { revision: grant.revision + 1, region: body.region, needsRepair: false });
      return stateOf(device);
    },
  ),
  endpoint(
    "PUT",
    "/api/v1/channel/feishu/qr-tunnel",
    record({ enabled: flag, session_id: filledText(200) }),
    ({ body }, device) => {
      if (!device.clientAccess) return notFound("not found");
      const { revision, lent } = tunnelGrantOf(device);
      if (!body.enabled) lent.delete(body.session_id);
      else if (revision === 0) return refusal(409, "TUNNEL_GRANT_REQUIRED");
      else lent.add(body.session_id);
      const slug = device.sn.toLowerCase();
      return ok({ enabled: body.enabled, running: true, base_url: `https://${slug}.${TUNNEL_DOMAIN}`, slug });
    },
  ),
];
