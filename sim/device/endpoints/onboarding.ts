import { randomUUID } from "node:crypto";
import { nullable, oneOf, plainRecord, record } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok } from "../replies.ts";

const STEPS = ["occupation", "workData", "connector", "workFocus", "done"];
type Session = { session_id: string; step: string; context: Record<string, unknown> };

const guideOf = keptFor(() => ({ sessions: new Map<string, Session>(), trace: null as string | null }));
const SESSIONS = "/api/v1/onboarding/sessions";
const TRACE = "/api/v1/onboarding/daily-trace";

const view = (session: Session) => ok({ ...session, display: `Step ${STEPS.indexOf(session.step) + 1}`, options: [] });

type Change = (session: Session, body: Record<string, unknown>) => void;

const advance: Change = (session) => {
  session.step = STEPS[STEPS.indexOf(session.step) + 1] ?? "done";
};
const goTo: Change = (session, { step }) => {
  if (STEPS.includes(String(step))) session.step = String(step);
};

/** The spoken guide: each turn leads to the next step. */
export const onboardingEndpoints: Endpoint[] = [
  endpoint("POST", SESSIONS, plainRecord, (_, device) => {
    const session = { session_id: randomUUID(), step: "occupation", context: {} };
    guideOf(device).sessions.set(session.session_id, session);
    return view(session);
  }),
  endpoint("GET", `${SESSIONS}/:id`, noBody, ({ params }, device) => {
    const session = guideOf(device).sessions.get(params.id);
    return session ? view(session) : notFound("session not found");
  }),
  ...(
    [
      ["PATCH", "state", goTo],
      ["POST", "turns", advance],
      ["POST", "realtime-updates", advance],
    ] as const
  ).map(([method, what, act]) =>
    endpoint(method, `${SESSIONS}/:id/${what}`, plainRecord, ({ params, body }, device) => {
      const session = guideOf(device).sessions.get(params.id);
      if (!session) return notFound("session not found");
      act(session, body);
      return view(session);
    }),
  ),
  endpoint("POST", `${SESSIONS}/:id/complete`, plainRecord, ({ params }, device) =>
    guideOf(device).sessions.has(params.id) ? ok({ status: "completed" }) : notFound("session not found"),
  ),
  endpoint("DELETE", `${SESSIONS}/:id`, noBody, ({ params }, device) => {
    guideOf(device).sessions.delete(params.id);
    return { status: 204 };
  }),

  endpoint("GET", TRACE, noBody, (_, device) => ok({ result: guideOf(device).trace })),
  endpoint("PUT", TRACE, record({ result: nullable(oneOf("enabled", "skipped")) }), ({ body }, device) => {
    guideOf(device).trace = body.result;
    return ok({ result: body.result });
  }),
];
