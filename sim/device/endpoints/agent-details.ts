import { plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const AGENT = "/api/v1/agent/agents/:agent";
const configs = keptFor(() => new Map<string, string>());
const profiles = keptFor(() => new Map<string, Record<string, unknown>>());

export const agentDetailEndpoints: Endpoint[] = [
  endpoint("GET", `${AGENT}/configs`, noBody, ({ params }, device) =>
    ok(
      [...configs(device)]
        .filter(([key]) => key.startsWith(`${params.agent}/`))
        .map(([key, content]) => ({ file_key: key.split("/")[1], content })),
    ),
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
  endpoint("PATCH", `${AGENT}/profile`, plainRecord, ({ params, body }, device) => {
    const profile = { ...profiles(device).get(params.agent), ...body };
    profiles(device).set(params.agent, profile);
    return ok(profile);
  }),
  endpoint("GET", `${AGENT}/status`, noBody, () => ok({ status: "idle" })),
  // Agents are made at once here, so there is never an operation to ask about.
  endpoint("GET", "/api/v1/agent/create-operations/:id", noBody, () => notFound("no such operation")),
];
