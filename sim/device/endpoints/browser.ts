import { randomUUID } from "node:crypto";
import { isRecord, type Reader } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const sessionsOf = keptFor(() => new Map<string, Record<string, unknown>>());
const SESSIONS = "/api/v1/browser/sessions";
const fields: Reader<Record<string, unknown>> = (value) => (isRecord(value) ? value : undefined);

/** A browser without a picture. */
export const browserEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/browser/status", noBody, (_, device) =>
    ok({
      enabled: true,
      available: true,
      engine: "simulated",
      browser_running: sessionsOf(device).size > 0,
      active_sessions: sessionsOf(device).size,
      capabilities: ["manual", "takeover"],
    }),
  ),
  endpoint("POST", SESSIONS, fields, ({ body }, device) => {
    const id = randomUUID();
    const session = { ...body, id, status: "running", live_url: `/api/v1/browser/live/${id}` };
    sessionsOf(device).set(id, session);
    return ok(session);
  }),
  endpoint("GET", `${SESSIONS}/:id`, noBody, ({ params }, device) => {
    const session = sessionsOf(device).get(params.id);
    return session ? ok(session) : notFound("browser session not found");
  }),
  endpoint("POST", `${SESSIONS}/:id/stop`, noBody, ({ params }, device) => {
    const session = sessionsOf(device).get(params.id);
    return session ? ok(Object.assign(session, { status: "stopped" })) : notFound("browser session not found");
  }),
];
