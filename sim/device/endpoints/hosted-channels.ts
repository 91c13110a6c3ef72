import { count, filledText, list, openRecord, optional, record, text } from "#shared/readers.ts";
import { Refusal } from "../../cloud/envelopes.ts";
import type { HostedRequest } from "../../cloud/hosted-messengers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { incarnationOf } from "../agents/incarnation.ts";
import { hostedOf } from "../messengers/hosted.ts";
import { refusedKey } from "../messengers/kinds.ts";
import { notFound, ok, refusal } from "../replies.ts";

const CHANNEL = "/api/v1/channel";
const word = optional(text(400));
const NAMELESS = "Tolv";

const bindingsOf = (device: Device) => device.cloud.hostedBindings?.(device.sn);

function capability(device: Device, kind: string, agentId: string | null): Reply {
  if (!device.clientAccess) return notFound("not found");
  const reason = hostedOf(device).traits.unavailable.get(kind);
  return ok({
    ...(kind === "slack" ? { shared_setup_version: 1 } : { protocol: "official_v1" }),
    kind,
    agent_id: agentId,
    available: !reason,
    manual_available: true,
    managed_available: kind !== "discord",
    ...(kind === "telegram" && { telegram_rebind_v1: true }),
    client_cleanup_handoff_v1: true,
    ...(reason && { reason_code: reason }),
  });
}

function status(device: Device, bindingId: string | null): Reply {
  const bindings = bindingsOf(device);
  const binding = bindings?.find(device.sn, { binding_id: bindingId ?? "" });
  if (!bindings || !binding) return refusal(404, "no such binding", { code: 95001, type: "not_found" });
  hostedOf(device).refresh();
  return ok(bindings.shown(binding));
}

/** The cloud makes an application of the user's own; the device passes it on. */
function create(device: Device, request: Omit<HostedRequest, "device_sn" | "mode">): Reply {
  const bindings = bindingsOf(device);
  if (!bindings) return refusal(503, "the cloud is away", { code: 95011 });
  try {
    const binding = bindings.create({ ...request, device_sn: device.sn, mode: "managed_byo" });
    hostedOf(device).takeOver(binding.binding_id);
    const address = bindings.addressOf(binding);
    return ok({
      binding_id: binding.binding_id,
      bot_name: binding.bot_name ?? binding.agent_name,
      expires_at: new Date(binding.expiresAt * 1000).toISOString(),
      ...(binding.kind === "slack"
        ? { app_id: `A${binding.state.slice(0, 8)}`, authorize_url: address, redirect_url: "-", events_url: "-" }
        : { manager_deeplink: address, pair_code: binding.state.slice(0, 6), suggested_username: "tolv_of_mine_bot" }),
    });
  } catch (error) {
    if (error instanceof Refusal) return refusal(409, error.message, { code: 95012, reason: error.reason });
    throw error;
  }
}

function end(device: Device, bindingId: string | undefined, requestId: string | undefined): Reply {
  const target = { binding_id: bindingId ?? "", client_request_id: requestId, device_sn: device.sn };
  const known = bindingsOf(device)?.find(device.sn, target);
  const result = bindingsOf(device)?.end(target);
  hostedOf(device).complete({ ...target, binding_id: known?.binding_id ?? "" }, {});
  return ok(result);
}

const managed = {
  agent_id: filledText(200),
  agent_name: optional(text(400)),
  client_request_id: filledText(200),
  bot_name: word,
};
const ended = record({ binding_id: word, client_request_id: word, agent_id: word, binding_mode: word });

export const hostedChannelEndpoints: Endpoint[] = [
  endpoint("GET", `${CHANNEL}/slack/shared/capability`, noBody, ({ query }, device) =>
    capability(device, "slack", query.get("agent_id")),
  ),
  endpoint("GET", `${CHANNEL}/slack/shared/status`, noBody, ({ query }, device) =>
    status(device, query.get("binding_id")),
  ),
  endpoint("GET", `${CHANNEL}/:kind/official/capability`, noBody, ({ params, query }, device) =>
    capability(device, params.kind, query.get("agent_id")),
  ),
  endpoint("GET", `${CHANNEL}/:kind/official/status`, noBody, ({ query }, device) =>
    status(device, query.get("binding_id")),
  ),
  endpoint(
    "POST",
    `${CHANNEL}/:kind/official/handoff`,
    record({ binding_id: filledText(200), agent_id: filledText(200), agent_incarnation: filledText(128) }),
    ({ body }, device) => {
      const agent = device.chat.agents.find(({ id }) => id === body.agent_id);
      if (!agent || incarnationOf(agent) !== body.agent_incarnation)
        return refusal(409, "this was for another agent", { code: 95009 });
      return hostedOf(device).takeOver(body.binding_id) ? ok() : refusal(404, "no such binding", { code: 95001 });
    },
  ),
  endpoint(
    "POST",
    `${CHANNEL}/hosted/cleanup`,
    record({ agent_id: word, kind: word, binding_id: word, channel_id: optional(count), client_request_id: word }),
    ({ body }, device) => {
      const hosted = hostedOf(device);
      if (hosted.traits.lacksCleanup) return notFound("not found");
      return ok({ client_cleanup_handoff_v1: true, targets: hosted.targets(body) });
    },
  ),
  endpoint(
    "POST",
    `${CHANNEL}/hosted/cleanup/complete`,
    record({
      targets: list(record({ binding_id: filledText(400) })),
      results: list(openRecord({ binding_id: filledText(400), outcome: filledText(100) })),
    }),
    ({ body }, device) => {
      let told: Record<string, unknown> = { outcome: "disconnected" };
      for (const target of body.targets) {
        const result = body.results.find(({ binding_id: id }) => id === target.binding_id);
        if (!result) return ok({ completed: false, outcome: "disconnect_retry_required" });
        told = hostedOf(device).complete({ ...target, device_sn: device.sn }, result);
      }
      return ok({ completed: true, ...told });
    },
  ),
  endpoint(
    "POST",
    `${CHANNEL}/slack/byo/config-create`,
    record({ ...managed, config_refresh_token: filledText(4096) }),
    ({ body: { config_refresh_token: key, agent_name = NAMELESS, ...request } }, device) => {
      const refused = refusedKey(key);
      if (refused) return refusal(400, refused, { code: 95005, reason: "config_token_rejected" });
      return create(device, { ...request, agent_name, kind: "slack" });
    },
  ),
  endpoint("POST", `${CHANNEL}/telegram/byo/start-binding`, record(managed), ({ body }, device) =>
    create(device, { ...body, agent_name: body.agent_name ?? NAMELESS, kind: "telegram" }),
  ),
  endpoint("GET", `${CHANNEL}/:kind/byo/status`, noBody, ({ query }, device) =>
    status(device, query.get("binding_id")),
  ),
  endpoint(
    "POST",
    `${CHANNEL}/slack/byo/app-token`,
    record({ binding_id: filledText(200), app_token: filledText(4096) }),
    ({ body }, device) => {
      const binding = bindingsOf(device)?.find(device.sn, body);
      if (!binding) return refusal(404, "no such binding", { code: 95001 });
      if (refusedKey(body.app_token)) return refusal(400, "refused", { code: 95005 });
      if (binding.status === "app_token_required") binding.status = "connected";
      return status(device, body.binding_id);
    },
  ),
  endpoint("POST", `${CHANNEL}/slack/byo/disconnect`, ended, ({ body }, device) =>
    end(device, body.binding_id, body.client_request_id),
  ),
  endpoint("POST", `${CHANNEL}/telegram/byo/cancel`, ended, ({ body }, device) =>
    end(device, body.binding_id, body.client_request_id),
  ),
];
