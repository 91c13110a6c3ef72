import { plainRecord } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { browserSessionsOf, browserSessionView, openBrowserSession } from "../browser/sessions.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const SESSIONS = "/api/v1/browser/sessions";
const gone = notFound("browser session not found");

export const browserEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/browser/status", noBody, (_, device) => {
    const running = [...browserSessionsOf(device).values()].filter(({ status }) => status === "running").length;
    return ok({
      enabled: true,
      available: true,
      engine: "simulated",
      browser_running: running > 0,
      active_sessions: running,
      capabilities: ["manual", "takeover", "live_view.foreground.v1", "live_view.first_fit.v1"],
    });
  }),
  endpoint("POST", SESSIONS, plainRecord, ({ body }, device) =>
    ok(browserSessionView(openBrowserSession(device, body))),
  ),
  endpoint("GET", `${SESSIONS}/:id`, noBody, ({ params }, device) => {
    const session = browserSessionsOf(device).get(params.id);
    return session ? ok(browserSessionView(session)) : gone;
  }),
  endpoint("POST", `${SESSIONS}/:id/stop`, noBody, ({ params }, device) => {
    const session = browserSessionsOf(device).get(params.id);
    return session ? ok(browserSessionView(Object.assign(session, { status: "stopped" }))) : gone;
  }),
];
