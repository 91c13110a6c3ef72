import { anything, count, from, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { ok, refusal } from "../replies.ts";

type Settings = { config_revision: number; connector_preferences: unknown };

const settingsBySession = keptFor(() => new Map<string, Settings>());
const unset: Settings = { config_revision: 0, connector_preferences: { mode: "inherit", targets: [] } };

const SETTINGS = "/api/v1/connectors/chat/agents/:agent/sessions/:session/settings";

const settingsAnswer = ({ agent, session }: { agent: string; session: string }, settings: Settings) =>
  ok({ agent_id: agent, conversation_id: session, ...settings });

/** A home without connectors, IM channels and skills, which its owner can add later. */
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
  endpoint("GET", "/api/v1/channel/summary", noBody, () => ok({ capabilities: {} })),
  endpoint("GET", "/api/v1/skills", noBody, () => ok({ items: [] })),
  endpoint("GET", "/api/v1/chat/agents/:agent/produced-files", noBody, () => ok({ sessions: [], next_cursor: "" })),
];
