import { flag, oneOf, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const DAV = "/api/v1/dav";
type Credential = { id: string; label: string; last_used_at: number };
const share = keptFor(() => ({ enabled: false, running: false }));
const tunnel = keptFor(() => ({ enabled: false, running: false }));
const credentials = keptFor(() => new Map<string, Credential>());
const levels = keptFor(() => new Map<string, "read" | "off">());

/** Files that other programs may reach, and what agents may see of them. */
export const sharingEndpoints: Endpoint[] = [
  endpoint("GET", `${DAV}/state`, noBody, (_, device) => ok(share(device))),
  endpoint("PUT", `${DAV}/state`, record({ enabled: flag }), ({ body: { enabled } }, device) =>
    ok(Object.assign(share(device), { enabled, running: enabled })),
  ),
  endpoint("GET", `${DAV}/credentials`, noBody, (_, device) => ok({ credentials: [...credentials(device).values()] })),
  endpoint("POST", `${DAV}/credentials`, record({ label: text(200) }), ({ body }, device) => {
    const made = { id: `c${credentials(device).size + 1}`, label: body.label, last_used_at: 0 };
    credentials(device).set(made.id, made);
    return ok({ ...made, username: "robin", password: `pass-${made.id}` });
  }),
  endpoint("DELETE", `${DAV}/credentials/:id`, noBody, ({ params }, device) =>
    credentials(device).delete(params.id) ? ok() : notFound("no such credential"),
  ),
  endpoint("GET", `${DAV}/tunnel`, noBody, (_, device) => ok(tunnel(device))),
  endpoint("PUT", `${DAV}/tunnel`, record({ enabled: flag }), ({ body: { enabled } }, device) =>
    ok(Object.assign(tunnel(device), { enabled, running: enabled })),
  ),
  endpoint("GET", "/api/v1/agent/agents/:agent/data-access", noBody, ({ params, query }, device) =>
    ok({ level: levels(device).get(`${params.agent} ${query.get("source")}`) ?? "off" }),
  ),
  endpoint(
    "PUT",
    "/api/v1/agent/agents/:agent/data-access",
    record({ source: text(64), level: oneOf("read", "off") }),
    ({ params, body }, device) => {
      levels(device).set(`${params.agent} ${body.source}`, body.level);
      return ok({ level: body.level });
    },
  ),
];
