import { isRecord, record, text, type Reader } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const AGENT = "/api/v1/agent/agents/:agent";
const configs = keptFor(() => new Map<string, string>());
const profiles = keptFor(() => new Map<string, Record<string, unknown>>());
const fields: Reader<Record<string, unknown>> = (value) => (isRecord(value) ? value : undefined);

/** What the agents of a conversation have handed on, newest first. */
function delegationsOf({ chat }: Device, session: string) {
  const rows = chat.sessions.get(session)?.turns.flat() ?? [];
  return rows
    .flatMap(({ delegation_summary: summary, turn_id, finished_at }) =>
      summary ? [{ ...summary, session_id: session, turn_id, updated_at: finished_at, tasks: tasksIn(summary) }] : [],
    )
    .toReversed();
}

const tasksIn = ({ tasks }: Record<string, unknown>) =>
  Array.isArray(tasks) ? tasks.filter(isRecord).map((task) => ({ ...task, index: task["task_index"] })) : [];

export const agentDetailEndpoints: Endpoint[] = [
  endpoint("GET", `${AGENT}/configs`, noBody, ({ params }, device) =>
    ok([...configs(device).keys()].filter((key) => key.startsWith(`${params.agent}/`)).map((key) => key.split("/")[1])),
  ),
  endpoint("GET", `${AGENT}/configs/:file`, noBody, ({ params }, device) => {
    const content = configs(device).get(`${params.agent}/${params.file}`);
    return content === undefined ? notFound("no such file") : ok({ file_key: params.file, content });
  }),
  endpoint("PUT", `${AGENT}/configs/:file`, record({ content: text(1_000_000) }), ({ params, body }, device) => {
    configs(device).set(`${params.agent}/${params.file}`, body.content);
    return ok();
  }),
  endpoint("GET", `${AGENT}/profile`, noBody, ({ params }, device) => ok(profiles(device).get(params.agent) ?? {})),
  endpoint("PATCH", `${AGENT}/profile`, fields, ({ params, body }, device) => {
    const profile = { ...profiles(device).get(params.agent), ...body };
    profiles(device).set(params.agent, profile);
    return ok(profile);
  }),
  endpoint("GET", `${AGENT}/status`, noBody, () => ok({ status: "idle" })),
  // Agents are made at once here, so there is never an operation to ask about.
  endpoint("GET", "/api/v1/agent/create-operations/:id", noBody, () => notFound("no such operation")),

  endpoint("GET", "/api/v1/agent-import/capabilities", noBody, () =>
    ok({ protocol_version: 1, sources: [], transports: [] }),
  ),
  endpoint("GET", "/api/v1/agent-import/transfers", noBody, () => notFound("no such transfer")),
  endpoint("GET", "/api/v1/context-import/sources", noBody, () => ok({ sources: [] })),

  endpoint("GET", "/api/v1/agents/:agent/delegations", noBody, ({ query }, device) =>
    ok({ delegations: delegationsOf(device, query.get("session_id") ?? "") }),
  ),
  endpoint("GET", "/api/v1/agents/:agent/delegations/live/:id/tasks/:task/log", noBody, () =>
    ok({ content: "", next_offset: 0, size: 0, eof: true }),
  ),
  endpoint("POST", "/api/v1/agents/:agent/delegations/:id/cancel", noBody, () => ok({ interrupted: false })),
  endpoint("POST", "/api/v1/agents/:agent/subagents/:id/interrupt", noBody, () => ok({ interrupted: false })),
];
