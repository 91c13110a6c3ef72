import { filledText, flag, from, or, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Incoming, Reply } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { firmwareOf } from "../firmware/service.ts";
import { proofOf } from "../identity.ts";
import { ownerOf, unbindState } from "../owner.ts";
import { eventLine } from "../streamed.ts";
import { gatewayRefusal, ok, refusal } from "../replies.ts";
import { bearerOf, grantOf, issueToken, revokeGrant } from "../tokens.ts";

const CAPABILITIES = ["chat", "files", "event_streams", "photo_map"];

const exchange = record({
  appInstance: from("app_instance_id", filledText(200)),
  presenceOnly: from("presence_only", or(flag, false)),
});

const badBearer = (reason: string) =>
  refusal(401, "cloud sign-in needed", { headers: { "x-morvane-cloud-auth-error": reason } });

const refusals = {
  token_missing: badBearer("token_missing"),
  scope_insufficient: badBearer("scope_insufficient"),
  unbound: refusal(403, "not bound to this account", { code: 10041, data: { reason: "device_unbound" } }),
  denied: refusal(403, "this account may not use the device", { code: 10041 }),
  unreachable: gatewayRefusal("UPSTREAM_UNAVAILABLE"),
} satisfies Record<string, Reply>;

const isKnown = ({ headers, query }: Pick<Incoming, "headers" | "query">, device: Device) =>
  grantOf(device, bearerOf(headers.authorization) ?? query.get("token")) !== undefined;

export const gatewayEndpoints: Endpoint[] = [
  endpoint("GET", "/health", noBody, () => ok({ status: "ok", capabilities: CAPABILITIES })),

  endpoint("GET", "/gateway/v1/capabilities", noBody, (_, device) => {
    if (!device.bridge && !device.clientAccess) return refusal(404, "not found", { type: "unsupported" });
    const app_share = { v1: true, client_access_v1: device.clientAccess, entry_origins: ["http://192.168.1.20:9090"] };
    if (!device.bridge) return ok({ app_share });
    const agent_bridge = {
      v1: true,
      prefix: "/bridge",
      schema: 1,
      instance_id: `sim-${device.sn}`,
      base_v1_ready: device.services === "up",
      auth_mode: "gateway",
      manifest_revision: "2026.12",
    };
    return ok({ agent_bridge, app_share });
  }),

  endpoint("GET", "/gateway/v1/device-sync/snapshot", noBody, (asked, device) =>
    isKnown(asked, device) ? ok({ cursor: firmwareOf(device).cursor }) : refusal(401, "unauthorized"),
  ),
  endpoint("GET", "/gateway/v1/device-sync/events", noBody, (asked, device) =>
    isKnown(asked, device)
      ? eventLine(() => firmwareOf(device).after(Number(asked.query.get("after")) || 0))
      : refusal(401, "unauthorized"),
  ),

  endpoint("GET", "/api/v1/device/info", noBody, ({ query }, device) => {
    const proof = proofOf(device, query.get("challenge"), query.get("at"));
    const { version } = firmwareOf(device);
    return ok({ device_sn: device.sn, device_name: device.name, firmware_version: version, ...(proof && { proof }) });
  }),

  endpoint("GET", "/api/v1/device/issue-bind-token", noBody, (_, device) => {
    ownerOf(device).isGone = false;
    return ok({ device_token: device.cloud.issueBindToken(device.sn) });
  }),

  // Whoever asks may be its owner of a moment ago, whom it doesn't know any more.
  endpoint("GET", "/api/v1/device/unbind", noBody, (_, device) => ok(unbindState(device))),

  endpoint("POST", "/api/v1/auth/exchange", exchange, ({ headers, body }, device) => {
    if (ownerOf(device).isGone) return refusals.unbound;
    const check = device.cloud.checkBearer(bearerOf(headers["x-cloud-authorization"]), device.sn);
    if (check.verdict !== "owner") return refusals[check.verdict];
    const { token, grant } = issueToken(device, check.subject, body.appInstance);
    const { id: grant_id, secret: revoke_secret, generation: auth_generation } = grant;
    return ok({
      access_token: token,
      expires_at: grant.expiresAt,
      iam_user_id: check.subject,
      ...(!body.presenceOnly && { planner_grant: { grant_id, revoke_secret, auth_generation } }),
    });
  }),

  endpoint(
    "POST",
    "/api/v1/planner/grants/revoke",
    record({ id: from("grant_id", text(200)), secret: from("revoke_secret", text(200)) }),
    ({ body }, device) => (revokeGrant(device, body.id, body.secret) ? ok() : refusal(403, "wrong secret")),
  ),
];
