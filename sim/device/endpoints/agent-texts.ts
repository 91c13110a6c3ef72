import { plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { agentHomesOf } from "../agents/agent-homes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const AGENT = "/api/v1/agent/agents/:agent";

export const agentTextEndpoints: Endpoint[] = [
  endpoint("GET", `${AGENT}/configs`, noBody, ({ params }, device) =>
    ok(
      Object.entries(agentHomesOf(device).of(params.agent).files).map(([file_key, content]) => ({ file_key, content })),
    ),
  ),
  endpoint("GET", `${AGENT}/configs/:file`, noBody, ({ params }, device) => {
    const content = agentHomesOf(device).of(params.agent).files[params.file];
    return content === undefined ? notFound("no such file") : ok({ file_key: params.file, content });
  }),
  endpoint("PUT", `${AGENT}/configs/:file`, record({ content: text(1_000_000) }), ({ params, body }, device) => {
    agentHomesOf(device).of(params.agent).files[params.file] = body.content;
    device.onChange();
    return ok();
  }),
  endpoint("GET", `${AGENT}/profile`, noBody, ({ params }, device) =>
    ok(agentHomesOf(device).of(params.agent).profile),
  ),
  endpoint("PATCH", `${AGENT}/profile`, plainRecord, ({ params, body }, device) => {
    const { profile } = agentHomesOf(device).of(params.agent);
    Object.assign(profile, body);
    device.onChange();
    return ok(profile);
  }),
  endpoint("GET", `${AGENT}/status`, noBody, () => ok({ status: "idle" })),
];
