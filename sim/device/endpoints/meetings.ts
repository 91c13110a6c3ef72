import { createHash } from "node:crypto";
import { copyFile, mkdir, readFile } from "node:fs/promises";
import { basename, dirname } from "node:path";
import { anything, oneOf, or, plainRecord, record, text } from "#shared/readers.ts";
import type { ReceivedForm } from "../../http/form-file.ts";
import { noBody } from "../../http/routes.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { realPath } from "../files/folder.ts";
import { lengthOfSound } from "../meetings/length-of-sound.ts";
import { meetingsOf, type StoredMeeting } from "../meetings/meeting-store.ts";
import { laySound } from "../meetings/seeded-meetings.ts";
import {
  addVoice,
  candidatesOf,
  personOf,
  withName,
  withoutPerson,
  withPerson,
  withVoice,
} from "../meetings/voices.ts";
import { peopleOf } from "../people/people.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { rememberedFor } from "../remembered.ts";

const voices = rememberedFor("voices", () => ({ mode: "suggest_only", capabilities: ["pending_group_assign"] }));

const RECORD = "/api/v1/file/record";
const SPEAKER = `${RECORD}/:id/speakers/:speaker`;
const VOICE = "/api/v1/file/voice";
const conflict = refusal(409, "the speaker is somebody else by now", { code: 97_002 });

const uploadFailure = oneOf("client_consent_refused", "client_source_unreadable", "client_upload_abandoned");

/** Devices have one folder for sound; what comes by itself has a name of its own. */
const RECORDS = "/data/Records";

async function keepSound(device: Device, form: ReceivedForm | undefined) {
  if (!form?.file) return undefined;
  const name = basename(form.file.name) || "recording.webm";
  const path = `${RECORDS}/${device.world.now().toString(36)} ${name}`;
  const real = realPath(device.files, path);
  if (real !== undefined) {
    await mkdir(dirname(real), { recursive: true });
    await copyFile(form.file.at, real);
  }
  return { audio_path: path, duration_sec: await lengthOfSound(form.file.at) };
}

/** Without accents and capitals. */
const plain = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

const shown = (device: Device, meeting: StoredMeeting | undefined) =>
  meeting ? ok({ meeting: meetingsOf(device).shown(meeting) }) : notFound("no such meeting");
const change = (device: Device, id: string, fields: Record<string, unknown>) =>
  shown(device, meetingsOf(device).change(id, fields));
const everything = {
  search_query: true,
  voice_identity: true,
  list_chronological: true,
  list_slim: true,
  speaker_voice_unassign: true,
  meeting_retry_as_new: true,
  client_upload_failure: true,
  stream_upload: true,
  max_audio_duration_sec: 4 * 3600,
};

/** Recorded meetings, and the voices in them. */
export const meetingEndpoints: Endpoint[] = [
  endpoint("GET", RECORD, noBody, ({ query }, device) => {
    const words = plain(query.get("query") ?? "").split(/\s+/);
    const meetings = meetingsOf(device);
    const found = meetings.list().filter((meeting) => {
      const title = plain(meetings.titleOf(meeting));
      return words.every((word) => title.includes(word));
    });
    const begin = Number(query.get("offset") ?? 0);
    const page = found.slice(begin, begin + Number(query.get("limit") ?? 50));
    return ok({ meetings: page.map((meeting) => meetings.shown(meeting, query.get("view") === "list")) });
  }),
  endpoint("POST", RECORD, plainRecord, ({ body }, device) => shown(device, meetingsOf(device).create(body))),
  endpoint("GET", `${RECORD}/capabilities`, noBody, () => ok(everything)),
  endpoint("GET", `${RECORD}/:id`, noBody, async ({ params }, device) => {
    const meeting = meetingsOf(device).get(params.id);
    if (meeting) await laySound(device, meetingsOf(device).shown(meeting));
    return shown(device, meeting);
  }),
  endpoint("PATCH", `${RECORD}/:id`, plainRecord, ({ params, body }, device) => {
    const { upload_failure_code: code, ...changed } = body;
    if (code !== undefined && !uploadFailure(code)) return refusal(400, "unknown upload failure");
    return change(device, params.id, code ? { status: "recorded", error_code: code } : changed);
  }),
  endpoint("DELETE", `${RECORD}/:id`, noBody, ({ params }, device) =>
    meetingsOf(device).delete(params.id) ? ok() : notFound("no such meeting"),
  ),
  endpoint("POST", `${RECORD}/:id/audio`, noBody, async ({ params, form }, device) => {
    if (!meetingsOf(device).get(params.id)) return notFound("no such meeting");
    const sound = await keepSound(device, form);
    return sound ? shown(device, meetingsOf(device).hears(params.id, sound)) : refusal(400, "no sound");
  }),
  endpoint(
    "POST",
    `${RECORD}/:id/audio-path`,
    record({ path: text(), md5: text(64) }),
    async ({ params, body }, device) => {
      const meeting = meetingsOf(device).get(params.id);
      if (!meeting) return notFound("no such meeting");
      // The answer was lost, and it is asked again.
      if (meeting["audio_path"] === body.path) return shown(device, meeting);
      const real = realPath(device.files, body.path);
      if (!body.path.includes("/Records/") || real === undefined) {
        return refusal(422, "path is not allowed", { code: 97_003 });
      }
      const bytes = await readFile(real).catch(() => undefined);
      if (!bytes) return notFound("no such file");
      if (createHash("md5").update(bytes).digest("hex") !== body.md5) {
        return refusal(422, "checksum mismatch", { code: 97_004 });
      }
      const sound = { audio_path: body.path, duration_sec: await lengthOfSound(real) };
      return shown(device, meetingsOf(device).hears(params.id, sound));
    },
  ),
  endpoint("POST", `${RECORD}/:id/retry`, noBody, ({ params }, device) =>
    shown(device, meetingsOf(device).hears(params.id)),
  ),
  endpoint("POST", `${RECORD}/:id/retry-as-new`, noBody, ({ params }, device) => {
    const meetings = meetingsOf(device);
    const found = meetings.get(params.id);
    if (!found) return notFound("no such meeting");
    const { id, client_key: _, ...source } = found;
    const running = meetings
      .list()
      .find((one) => one["retry_of"] === id && !["done", "failed"].includes(String(meetings.shown(one)["status"])));
    if (running) {
      return refusal(409, "a retry runs already", { code: 97001, data: { meeting: meetings.shown(running, true) } });
    }
    const child = meetings.create({ ...source, retry_of: id });
    return shown(device, meetings.hears(child.id, { created_at: source["created_at"] }));
  }),
  endpoint("POST", `${RECORD}/:id/summary-refresh`, noBody, ({ params }, device) =>
    change(device, params.id, { summary_name_state: "current" }),
  ),
  endpoint("POST", `${SPEAKER}/rename`, plainRecord, async ({ params, body }, device) => {
    const meeting = meetingsOf(device).get(params.id);
    if (!meeting) return notFound("no such meeting");
    const { speaker } = params;
    const { name, voice_library_action: action, person_id } = body;
    const people = await peopleOf(device);
    const person =
      action === "create"
        ? addVoice(people, String(name))
        : action === "none"
          ? undefined
          : people.voices.find(({ id }) => id === person_id);
    if (action === "attach_existing" && !person) return notFound("no such person");
    const called = text()(name) ?? person?.name ?? "";
    return change(device, params.id, {
      ...(person ? withPerson(meeting, speaker, { ...person, name: called }) : withName(meeting, speaker, called)),
      ...(meeting["summary_overall"] !== undefined && { summary_name_state: "stale" }),
    });
  }),
  endpoint("POST", `${SPEAKER}/create-linked-voice-person`, plainRecord, async ({ params, body }, device) => {
    const people = await peopleOf(device);
    const meeting = meetingsOf(device).get(params.id);
    const face = people.find(Number(body["face_cluster_id"]));
    if (!meeting || !face) return notFound("no such meeting or face");
    const person = addVoice(people, text()(body["name"]) ?? "");
    const { id: voice, name } = person;
    people.links.push({ voice, face: face.id, name, revision: 1, updated: device.world.now() });
    people.changed();
    const { speaker } = params;
    meetingsOf(device).change(params.id, withPerson(meeting, speaker, person));
    return ok({ link: { voice_person: person, face_person: face, revision: 1 } });
  }),
  endpoint("POST", `${SPEAKER}/ignore-voice`, or(plainRecord, {}), ({ params, body }, device) => {
    const meeting = meetingsOf(device).get(params.id);
    if (!meeting) return notFound("no such meeting");
    const { expected_person_id: expected } = body as Record<string, unknown>;
    if (expected !== undefined && expected !== personOf(meeting, params.speaker)) return conflict;
    meetingsOf(device).change(params.id, withVoice(meeting, params.speaker, { ignored: true }));
    return ok();
  }),
  endpoint("POST", `${SPEAKER}/unassign-voice-person`, plainRecord, ({ params, body }, device) => {
    const meeting = meetingsOf(device).get(params.id);
    if (!meeting) return notFound("no such meeting");
    if (personOf(meeting, params.speaker) !== body["person_id"]) return conflict;
    meetingsOf(device).change(params.id, withoutPerson(meeting, params.speaker));
    return ok();
  }),
  endpoint("GET", `${RECORD}/:id/voice-candidates`, noBody, async ({ params }, device) => {
    const meeting = meetingsOf(device).get(params.id);
    if (!meeting) return notFound("no such meeting");
    const { voices: people } = await peopleOf(device);
    return ok({ candidates: candidatesOf(meetingsOf(device).shown(meeting), meeting, people) });
  }),
  endpoint("GET", `${VOICE}/config`, noBody, (_, device) => ok(voices(device))),
  endpoint("PATCH", `${VOICE}/config`, plainRecord, ({ body }, device) => ok(Object.assign(voices(device), body))),
  endpoint("GET", `${VOICE}/people`, noBody, async ({ query }, device) => {
    const words = (query.get("q") ?? "").toLowerCase();
    return ok({ people: (await peopleOf(device)).voices.filter(({ name }) => name.toLowerCase().includes(words)) });
  }),
  endpoint("GET", `${VOICE}/people/:id`, noBody, async ({ params }, device) => {
    const person = (await peopleOf(device)).voices.find(({ id }) => id === Number(params.id));
    return person ? ok({ person }) : notFound("no such person");
  }),
  endpoint("GET", `${VOICE}/pending-groups`, noBody, () => ok({ groups: [], total: 0 })),
  endpoint("GET", `${VOICE}/ignored-speakers`, noBody, () => ok({ ignored_speakers: [] })),
  endpoint("POST", `${VOICE}/reconciliation`, anything, () => ok({ id: "r1", status: "done" })),
];
