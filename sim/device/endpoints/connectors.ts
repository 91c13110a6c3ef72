import { anything, count, from, list, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { ChatSession, ConnectorSettings } from "../chat/state.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { pcNodesOf } from "../pc-node/nodes.ts";
import { notFound, ok, refusal, sessionGone } from "../replies.ts";
import { bearerOf } from "../tokens.ts";
import { toolsOfOwn } from "./own-connections.ts";
import { notesFor } from "./sharing.ts";

const unset: ConnectorSettings = { config_revision: 0, connector_preferences: { mode: "inherit", targets: [] } };

const SETTINGS = "/api/v1/connectors/chat/agents/:agent/sessions/:session/settings";

const OVERRIDES = "/api/v1/chat/agents/:agent/sessions/:session/connectors/overrides";
const settingsAnswer = (
  device: Device,
  { agent, session }: { agent: string; session: string },
  settings: ConnectorSettings,
) => {
  // Agents go where the user is signed in, if they can.
  const desktop_browser = pcNodesOf(device).node ? "desktop" : "camofox";
  return ok({ agent_id: agent, conversation_id: session, desktop_browser, ...settings });
};

const asked = record({
  kind: from("target_kind", text(64)),
  id: from("target_id", text(256)),
  agent: from("agent_id", text(128)),
});

const switchesBody = record({ overrides: list(anything), expected_generation: optional(count) });
const switchesOf = (chosen: ChatSession["chosen"] = {}) => ({
  overrides: chosen.overrides ?? [],
  generation: chosen.overridesChanged ?? 0,
});

export const connectorEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/connectors/chat-capabilities", noBody, (_asked, { chat }) =>
    ok({
      capabilities: chat.traits.switchesOnly ? [] : ["chat.connector_selection.v1"],
      ...(chat.traits.guideStatus && { guide_status: chat.traits.guideStatus }),
    }),
  ),
  endpoint("GET", SETTINGS, noBody, ({ params }, device) =>
    device.chat.traits.switchesOnly
      ? notFound("older devices only have switches")
      : settingsAnswer(device, params, device.chat.sessions.get(params.session)?.chosen.connectors ?? unset),
  ),
  endpoint(
    "PATCH",
    SETTINGS,
    record({ expected: from("expected_config_revision", count), preferences: from("connector_preferences", anything) }),
    ({ params, body }, device) => {
      const session = device.chat.sessions.get(params.session);
      if (!session) return sessionGone;
      const known = session.chosen.connectors ?? unset;
      if (known.config_revision !== body.expected)
        return refusal(409, "changed meanwhile", { type: "conflict", data: known });
      const settings = { config_revision: known.config_revision + 1, connector_preferences: body.preferences };
      session.chosen.connectors = settings;
      return settingsAnswer(device, params, settings);
    },
  ),
  endpoint("GET", OVERRIDES, noBody, ({ params }, { chat }) =>
    ok(switchesOf(chat.sessions.get(params.session)?.chosen)),
  ),
  endpoint("PATCH", OVERRIDES, switchesBody, ({ params, body }, { chat }) => {
    const chosen = chat.sessions.get(params.session)?.chosen;
    if (!chosen) return sessionGone;
    const known = switchesOf(chosen);
    if (body.expected_generation !== undefined && body.expected_generation !== known.generation)
      return refusal(409, "changed meanwhile", { type: "conflict" });
    chosen.overrides = body.overrides;
    chosen.overridesChanged = known.generation + 1;
    return ok(switchesOf(chosen));
  }),
  endpoint(
    "POST",
    "/api/v1/connectors/chat/readiness",
    asked,
    async ({ body: { kind, id, agent }, headers }, device) => {
      const accounts = device.cloud.connectionsOf?.(device.sn) ?? [];
      const isThere =
        id === "obsidian"
          ? (notesFor(device, agent) ?? "off") !== "off"
          : accounts.some(({ service, status }) => service === id && status === "active");
      const tools = kind === "app" ? (isThere ? 3 : 0) : await toolsOfOwn(device, bearerOf(headers.authorization), id);
      return ok({
        ready: tools > 0,
        stage: "tools_list",
        provider: kind === "app" ? id : `${kind}:${id}`,
        tool_count: tools,
        ...(tools === 0 && { reason: "target_not_visible" }),
      });
    },
  ),
  endpoint("POST", "/api/v1/connectors/accounts/runtime/clear", noBody, () => ok()),
];
