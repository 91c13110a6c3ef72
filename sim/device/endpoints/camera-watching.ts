import { flag, openRecord, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { type Policy, watchingOf } from "../hardware/watching.ts";
import { notFound, ok } from "../replies.ts";

const CAMERAS = "/api/v1/hardware-connectors/cameras";
const POLICIES = `${CAMERAS}/:id/monitoring/policies` as const;
const EVENTS = `${CAMERAS}/:id/monitoring/events` as const;
const FILMS = `${CAMERAS}/:id/recording/segments` as const;
const session = record({ session_id: text(64) });
const policyBody = openRecord({ enabled: flag, zone_calibration: optional(plainRecord) });

/** The device keeps the picture of a zone by itself, and answers where. */
function stored(policy: Policy): Policy {
  const { zone_calibration: zone, ...kept } = policy;
  if (!zone) return kept;
  const { reference_image: _image, ...calibration } = zone as Record<string, unknown>;
  return { ...kept, zone_calibration: { reference_path: "/cameras/zones/1.jpg", ...calibration } };
}

/** What cameras are watched for, and their recordings. */
export const cameraWatchingEndpoints: Endpoint[] = [
  endpoint("GET", POLICIES, noBody, ({ params }, device) =>
    ok({ policies: [...watchingOf(device).policies.values()].filter(({ camera_id }) => camera_id === params.id) }),
  ),
  endpoint("POST", POLICIES, policyBody, ({ params, body }, device) => {
    const watching = watchingOf(device);
    const policy = stored({ ...body, camera_id: params.id, policy_id: watching.next("policy") });
    watching.policies.set(policy.policy_id, policy);
    return { ...ok(policy), status: 201 };
  }),
  endpoint("PUT", `${POLICIES}/:policy`, policyBody, ({ params, body }, device) => {
    const watching = watchingOf(device);
    const known = watching.policies.get(params.policy);
    if (!known) return notFound("no such watch");
    const next = stored({ ...known, ...body });
    next["zone_calibration"] ??= known["zone_calibration"];
    if (watching.fault === "stays-off") next.enabled = false;
    if (watching.fault === "forgets-consent") next["background_vision_consent"] = false;
    watching.policies.set(params.policy, next);
    return ok(next);
  }),
  endpoint("DELETE", `${POLICIES}/:policy`, noBody, ({ params }, device) =>
    watchingOf(device).policies.delete(params.policy) ? ok() : notFound("no such watch"),
  ),
  endpoint("GET", EVENTS, noBody, ({ params, query }, device) => {
    const wanted = query.get("event_id");
    const events = watchingOf(device).events.filter(
      ({ camera_id, event_id }) => camera_id === params.id && (!wanted || event_id === wanted),
    );
    return ok({ events });
  }),
  endpoint("PUT", `${EVENTS}/:event/feedback`, record({ feedback: text(32) }), ({ params, body }, device) => {
    const event = watchingOf(device).events.find(({ event_id }) => event_id === params.event);
    if (!event) return notFound("no such event");
    Object.assign(event, body, { feedback_updated_at: new Date(device.world.now()).toISOString() });
    const { camera_id, event_id, feedback, feedback_updated_at } = event;
    return ok({ camera_id, event_id, feedback, feedback_updated_at });
  }),

  endpoint("GET", `${CAMERAS}/recordings/active`, noBody, (_, device) =>
    ok({ recordings: [...watchingOf(device).recordings.values()] }),
  ),
  endpoint("POST", `${CAMERAS}/:id/recording/prepare`, plainRecord, ({ params, body }, device) => {
    const watching = watchingOf(device);
    const session_id = watching.next("recording");
    const { retention_days } = body;
    const camera_id = params.id;
    watching.recordings.set(session_id, {
      camera_id,
      session_id,
      state: "awaiting_confirmation",
      revision: 1,
      retention_days,
    });
    return ok({ ...body, camera_id, session_id, state: "awaiting_confirmation" });
  }),
  endpoint("POST", `${CAMERAS}/:id/recording/confirm`, session, ({ body }, device) => {
    const recording = watchingOf(device).recordings.get(body.session_id);
    watchingOf(device).begins(body.session_id);
    return recording
      ? ok(Object.assign(recording, { state: "recording", revision: 2 }))
      : notFound("no such recording");
  }),
  endpoint("POST", `${CAMERAS}/:id/recording/stop`, session, ({ params, body }, device) => {
    const watching = watchingOf(device);
    watching.keep({ session_id: body.session_id, camera_id: params.id });
    const isThere = watching.recordings.delete(body.session_id);
    return isThere ? ok({ camera_id: params.id, ...body, state: "stopped" }) : notFound("no such recording");
  }),
  endpoint("GET", FILMS, noBody, ({ params, query }, device) => {
    const limit = Number(query.get("limit") ?? 20);
    const from = Number(query.get("cursor") ?? 0);
    const films = watchingOf(device).films.filter(({ camera_id }) => camera_id === params.id);
    const next_cursor = from + limit < films.length ? String(from + limit) : "";
    return ok({ items: films.slice(from, from + limit), next_cursor });
  }),
  endpoint("GET", `${FILMS}/:film`, noBody, ({ params }, device) => {
    const watching = watchingOf(device);
    const bytes = watching.films.some(({ id }) => id === params.film) && watching.filmOf(params.id);
    return bytes ? { status: 200, headers: { "content-type": "video/mp4" }, bytes } : notFound("no such film");
  }),
  endpoint("DELETE", `${FILMS}/:film`, noBody, ({ params }, device) => {
    const { films } = watchingOf(device);
    const at = films.findIndex(({ id }) => id === params.film);
    if (at < 0) return notFound("no such film");
    films.splice(at, 1);
    return ok();
  }),
];
