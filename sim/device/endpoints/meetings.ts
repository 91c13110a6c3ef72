import { anything, plainRecord, readJson, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint, keptFor } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";

type Meeting = Record<string, unknown> & { id: string };
const meetings = keptFor(() => new Map<string, Meeting>());
const voices = keptFor(() => ({ mode: "suggest_only", capabilities: ["pending_group_assign"] }));

const RECORD = "/api/v1/file/record";
const VOICE = "/api/v1/file/voice";

function keep(device: Device, meeting: Record<string, unknown>): Meeting {
  const now = new Date(device.world.now()).toISOString();
  const kept = { id: `meeting-${meetings(device).size + 1}`, created_at: now, ...meeting, updated_at: now } as Meeting;
  meetings(device).set(kept.id, kept);
  return kept;
}
const change = (device: Device, id: string, fields: Record<string, unknown>) => {
  const meeting = meetings(device).get(id);
  return meeting ? ok({ meeting: keep(device, { ...meeting, ...fields }) }) : notFound("no such meeting");
};
const everything = {
  search_query: true,
  voice_identity: true,
  list_chronological: true,
  list_slim: true,
  speaker_voice_unassign: true,
  meeting_retry_as_new: true,
  client_upload_failure: true,
};

/** Recorded meetings, and a voice library that knows nobody yet. */
export const meetingEndpoints: Endpoint[] = [
  endpoint("GET", RECORD, noBody, ({ query }, device) => {
    const words = (query.get("query") ?? "").toLowerCase();
    const found = [...meetings(device).values()].filter(({ title }) => String(title).toLowerCase().includes(words));
    const begin = Number(query.get("offset") ?? 0);
    return ok({ meetings: found.toReversed().slice(begin, begin + Number(query.get("limit") ?? 50)) });
  }),
  endpoint("POST", RECORD, plainRecord, ({ body }, device) =>
    ok({ meeting: keep(device, { title: "", ...body, status: "recorded", processing_stage: "pending_upload" }) }),
  ),
  endpoint("GET", `${RECORD}/capabilities`, noBody, () => ok(everything)),
  endpoint("GET", `${RECORD}/:id`, noBody, ({ params }, device) => {
    const meeting = meetings(device).get(params.id);
    return meeting ? ok({ meeting }) : notFound("no such meeting");
  }),
  endpoint("PATCH", `${RECORD}/:id`, plainRecord, ({ params, body }, device) => {
    const { upload_failure_code: code, ...changed } = body;
    return change(device, params.id, code ? { status: "failed", error_code: code } : changed);
  }),
  endpoint("DELETE", `${RECORD}/:id`, noBody, ({ params }, device) =>
    meetings(device).delete(params.id) ? ok() : notFound("no such meeting"),
  ),
  endpoint("POST", `${RECORD}/:id/audio`, noBody, ({ params, form }, device) =>
    form?.file
      ? change(device, params.id, { status: "transcribing", processing_stage: "queued" })
      : refusal(400, "no sound"),
  ),
  endpoint("POST", `${RECORD}/:id/retry`, noBody, ({ params }, device) =>
    change(device, params.id, { status: "transcribing", error_code: "" }),
  ),
  endpoint("POST", `${RECORD}/:id/retry-as-new`, noBody, ({ params }, device) => {
    const { id, ...source } = meetings(device).get(params.id) ?? {};
    return id ? ok({ meeting: keep(device, { ...source, retry_of: id }) }) : notFound("no such meeting");
  }),
  endpoint("POST", `${RECORD}/:id/summary-refresh`, noBody, ({ params }, device) =>
    change(device, params.id, { summary_name_state: "refreshing" }),
  ),
  endpoint("POST", `${RECORD}/:id/speakers/:speaker/rename`, plainRecord, ({ params, body }, device) => {
    const known = readJson(text()(meetings(device).get(params.id)?.["speaker_names"]) ?? "{}", plainRecord);
    return change(device, params.id, { speaker_names: JSON.stringify({ ...known, [params.speaker]: body["name"] }) });
  }),
  endpoint("GET", `${RECORD}/:id/voice-candidates`, noBody, () => ok({ candidates: [] })),
  endpoint("GET", `${VOICE}/config`, noBody, (_, device) => ok(voices(device))),
  endpoint("PATCH", `${VOICE}/config`, plainRecord, ({ body }, device) => ok(Object.assign(voices(device), body))),
  endpoint("GET", `${VOICE}/people`, noBody, () => ok({ people: [] })),
  endpoint("GET", `${VOICE}/pending-groups`, noBody, () => ok({ groups: [], total: 0 })),
  endpoint("GET", `${VOICE}/ignored-speakers`, noBody, () => ok({ ignored_speakers: [] })),
  endpoint("GET", `${VOICE}/identity-links`, noBody, () => ok({ link: null })),
  endpoint("GET", `${VOICE}/identity-links/face-labels`, noBody, () => ok({ labels: {} })),
  endpoint("GET", `${VOICE}/identity-links/face-candidates`, noBody, () => ok({ people: [] })),
  endpoint("GET", `${VOICE}/identity-links/voice-candidates`, noBody, () => ok({ people: [] })),
  endpoint("POST", `${VOICE}/reconciliation`, anything, () => ok({ id: "r1", status: "done" })),
];
