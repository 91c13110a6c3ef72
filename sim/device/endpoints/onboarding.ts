import { flag, list, anything, nullable, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { type GuideSession, guideOf, guideView, hear, learn, questionOf, rememberOwner } from "../guide.ts";
import { notFound, ok, refusal } from "../replies.ts";

const SESSIONS = "/api/v1/onboarding/sessions";
const TRACE = "/api/v1/onboarding/daily-trace";
const KEY = { idempotency_key: text(256) };

const noSuchRoute = refusal(404, "404 page not found");

/** What a client knows of a talk that it goes on with. */
const resumed = record({ step: text(40), answers: plainRecord, context: plainRecord });

type Act = (known: GuideSession) => Reply | undefined;

/** Changes the named session, and answers how it then stands. The same key gets the same answer. */
function change(device: Device, id: string, act: Act, key?: string): Reply {
  const guide = guideOf(device);
  if (guide.trait === "none") return noSuchRoute;
  const known = guide.session?.id === id ? guide.session : undefined;
  if (!known) return notFound("session not found");
  const answered = key === undefined ? undefined : guide.answered.get(`${id} ${key}`);
  if (answered) return answered;
  const reply = act(known) ?? ok(guideView(device, known));
  if (key !== undefined && reply.status === 200) guide.answered.set(`${id} ${key}`, reply);
  device.onChange();
  return reply;
}

/** The first talk with the device's owner. */
export const onboardingEndpoints: Endpoint[] = [
  endpoint("POST", SESSIONS, record({ language: text(40), resume_state: optional(resumed) }), ({ body }, device) => {
    const guide = guideOf(device);
    if (guide.trait === "none") return noSuchRoute;
    const known = guide.open(body.language, body.resume_state);
    device.onChange();
    return ok(guideView(device, known));
  }),
  endpoint("GET", `${SESSIONS}/:id`, noBody, ({ params }, device) => change(device, params.id, () => undefined)),
  endpoint(
    "PATCH",
    `${SESSIONS}/:id/state`,
    record({ completed: optional(flag), context: optional(plainRecord) }),
    ({ params, body }, device) =>
      change(device, params.id, (known) => {
        if (body.completed) known.completed = true;
        if (body.context) known.context = body.context;
        return undefined;
      }),
  ),
  endpoint(
    "POST",
    `${SESSIONS}/:id/turns`,
    record({ answer: text(8000), step: optional(text(40)), ...KEY }),
    ({ params, body }, device) =>
      change(
        device,
        params.id,
        (known) => {
          const isOld = guideOf(device).trait === "asks two";
          // It has no questions for names.
          if (isOld) known.deferred = [...new Set([...known.deferred, "userName" as const, "assistantName" as const])];
          hear(known, body.answer, body.step);
          return undefined;
        },
        body.idempotency_key,
      ),
  ),
  endpoint(
    "POST",
    `${SESSIONS}/:id/realtime-updates`,
    record({ profile: plainRecord, skipped: optional(list(anything)), ...KEY }),
    ({ params, body }, device) =>
      guideOf(device).trait === "talks"
        ? change(
            device,
            params.id,
            (known) => (learn(known, body.profile, body.skipped) ? undefined : refusal(400, "invalid profile")),
            body.idempotency_key,
          )
        : noSuchRoute,
  ),
  endpoint("POST", `${SESSIONS}/:id/complete`, record(KEY), ({ params, body }, device) =>
    change(
      device,
      params.id,
      (known) => {
        if (questionOf(known) !== "done") return refusal(409, "questions are open");
        if (!known.completed) rememberOwner(device, known);
        known.completed = true;
        return ok({ status: "completed" });
      },
      body.idempotency_key,
    ),
  ),
  endpoint("DELETE", `${SESSIONS}/:id`, noBody, ({ params }, device) => {
    const guide = guideOf(device);
    // Who deletes it wants to begin anew.
    if (guide.session?.id === params.id) Object.assign(guide, { session: undefined, isNew: true });
    device.onChange();
    return { status: 204 };
  }),

  endpoint("GET", TRACE, noBody, (_, device) => {
    const { trace = null, isNew } = guideOf(device);
    return ok({ result: trace ?? (isNew ? null : "skipped") });
  }),
  endpoint("PUT", TRACE, record({ result: nullable(oneOf("enabled", "skipped")) }), ({ body }, device) => {
    guideOf(device).trace = body.result ?? undefined;
    device.onChange();
    return ok({ result: body.result });
  }),
];
