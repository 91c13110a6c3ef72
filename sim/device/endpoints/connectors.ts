import { anything, count, from, list, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { ok, refusal } from "../replies.ts";
import { SKILLS } from "./skills.ts";

type Settings = { config_revision: number; connector_preferences: unknown };

const settingsBySession = keptFor(() => new Map<string, Settings>());
const unset: Settings = { config_revision: 0, connector_preferences: { mode: "inherit", targets: [] } };

const SETTINGS = "/api/v1/connectors/chat/agents/:agent/sessions/:session/settings";

const OVERRIDES = "/api/v1/chat/agents/:agent/sessions/:session/connectors/overrides";
const CUSTOM = "/api/v1/connectors/custom-local";
const overridesBySession = keptFor(() => new Map<string, unknown[]>());

const settingsAnswer = ({ agent, session }: { agent: string; session: string }, settings: Settings) =>
  ok({ agent_id: agent, conversation_id: session, desktop_browser: "camofox", ...settings });

export const connectorEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/connectors/chat-capabilities", noBody, () => ok({ capabilities: [] })),
  endpoint("GET", SETTINGS, noBody, ({ params }, device) =>
    settingsAnswer(params, settingsBySession(device).get(params.session) ?? unset),
  ),
  endpoint(
    "PATCH",
    SETTINGS,
    record({ expected: from("expected_config_revision", count), preferences: from("connector_preferences", anything) }),
    ({ params, body }, device) => {
      const known = settingsBySession(device).get(params.session) ?? unset;
      if (known.config_revision !== body.expected)
        return refusal(409, "changed meanwhile", { type: "conflict", data: known });
      const settings = { config_revision: known.config_revision + 1, connector_preferences: body.preferences };
      settingsBySession(device).set(params.session, settings);
      return settingsAnswer(params, settings);
    },
  ),
  endpoint("GET", OVERRIDES, noBody, ({ params }, device) =>
    ok({ overrides: overridesBySession(device).get(params.session) ?? [] }),
  ),
  endpoint("PATCH", OVERRIDES, record({ overrides: list(anything) }), ({ params, body }, device) => {
    overridesBySession(device).set(params.session, body.overrides);
    return ok(body);
  }),
  endpoint("POST", "/api/v1/connectors/chat/readiness", record({ target_id: text(256) }), ({ body }) =>
    ok({ ready: false, stage: "tools_list", provider: body.target_id, tool_count: 0, reason: "target_not_visible" }),
  ),
  endpoint("POST", "/api/v1/connectors/accounts/runtime/clear", noBody, () => ok()),
  endpoint("GET", `${CUSTOM}/capabilities`, noBody, () => ok({ capabilities: [] })),
  endpoint("POST", `${CUSTOM}/catalog`, anything, () => ok({ connections: [] })),
  endpoint("GET", "/api/v1/channel/summary", noBody, () => ok({ capabilities: [], channels: [] })),
  endpoint("GET", "/api/v1/channel/channels", noBody, () => ok([])),
  endpoint("GET", "/api/v1/skills", noBody, () => ok({ items: SKILLS })),
  endpoint("GET", "/api/v1/store/capabilities", noBody, () => ok({ arch: "arm64", features: [], methods: [] })),
];
