import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import type { LocalServerClient } from "../client.ts";
import type { EnsureAuthOptions } from "../core.ts";
import { LocalHttpError, LocalServerError } from "../errors.ts";
import { normalizeDraft, normalizeVersionRestore } from "./app-records.ts";
import { keyed } from "./keyed.ts";
import { normalizeMeeting, safeAbsoluteNasPath } from "./meeting-record.ts";
import { createMeetingsDomain, isMeetingActionUnsupported } from "./meetings.ts";
import { albumPage } from "./photos.ts";
import { appStoreSubmitRefusal } from "./store-submissions.ts";
import { createVoicesDomain } from "./voices.ts";

type Ask = (client: LocalServerClient) => Promise<unknown>;
type Row = [request: string, data: unknown, ask: Ask, read: unknown];

const meeting = { id: "m1", status: "done" };
const snippet = { text: "Good morning" };
const segment = {
  id: "s1",
  session_id: "r1",
  camera_id: "c1",
  bytes: 5,
  started_at: "2026-01-01",
  ended_at: "2026-01-02",
};
const screen = { target_id: "t", display_name: "TV", protocol: "cast", connection_state: "connected" };
const app = { id: "photos", pinned: "yes" };
const submission = { app: "pantry", can_submit: true, package: { package_bytes: 60, limit_bytes: 50 } };
const link = { voice_person: { id: 1, name: "Ann" }, face_person: { id: 2, name: "Ann" } };

// Answers of older, newer and damaged devices, each with what the caller gets to see.
test.each<Row>([
  [
    "GET /api/v1/file/record",
    { meetings: [meeting, { id: "m2" }, { status: "done" }, { id: "m3", status: "archived" }] },
    (client) => client.listMeetings(),
    [expect.objectContaining(meeting), expect.objectContaining({ id: "m3", status: "unknown" })],
  ],
  [
    "GET /api/v1/file/record/capabilities",
    { list_slim: true, search_query: 1, max_audio_duration_sec: 0 },
    async (client) => Object.entries(await client.getMeetingCapabilities()).filter(([, value]) => value),
    [["list_slim", true]],
  ],
  [
    "GET /api/v1/file/voice/pending-groups",
    {
      total: "2",
      groups: [
        {
          id: "g",
          representative: { meeting_id: "m1", speaker_label: "A" },
          meetings: [{ meeting_id: "m1", snippets: [snippet, snippet], speaker_labels: ["A", ""] }],
        },
        { id: "h" },
      ],
    },
    async (client) => {
      const { groups, total } = await client.listPendingVoiceGroups();
      return [total, groups.map((group) => group.meetings[0]?.snippets.map(({ id, person_id }) => [id, person_id]))];
    },
    [
      0,
      [
        [
          [-1, 0],
          [-2, 0],
        ],
      ],
    ],
  ],
  [
    "GET /api/v1/file/voice/people/3/snippets",
    { snippets: [snippet, { ...snippet, id: 5, person_id: 3 }] },
    async (client) => (await client.listVoiceSnippets(3)).map(({ id }) => id),
    [5],
  ],
  [
    "GET /api/v1/file/record/m1/voice-candidates",
    { candidates: ["m".repeat(129), "m1"].map((meeting_id) => ({ meeting_id, speaker_label: "A" })) },
    async (client) => (await client.getMeetingVoiceCandidates("m1")).map(({ meeting_id }) => meeting_id),
    ["m1"],
  ],
  [
    "GET /api/v1/file/voice/identity-links/voice-candidates",
    { people: [{ id: 1, name: "Ann", meeting_count: 2, linked_face_cluster_id: 7 }] },
    (client) => client.getVoiceFaceVoiceCandidatePage(),
    { people: [{ id: 1, name: "Ann", meeting_count: 2, snippet_count: 0, linked_face_cluster_id: 7 }] },
  ],
  ["GET /api/v1/file/voice/identity-links", {}, (client) => client.getVoiceFaceLinkByVoice(1), { link: null }],
  [
    "GET /api/v1/file/face/clusters",
    [{ id: 7, name: "?" }],
    (client) => client.listFaceClusters({ type: "pet" }),
    { clusters: [{ id: 7, name: "?" }] },
  ],
  [
    "GET /api/v1/file/map/clusters",
    {
      clusters: [
        { geohash: "u3", lat: 95, lon: 1, cover: { id: 1 } },
        { geohash: "u4", lat: "1" },
      ],
    },
    (client) => client.getMapClusters({ min_lat: 0, max_lat: 1, min_lon: 0, max_lon: 1, zoom: 3 }),
    { precision: 0, truncated: false, clusters: [{ geohash: "u3", total: 0, lat: 95, lon: 1, cover: null }] },
  ],
  [
    "GET /api/v1/file/map/places",
    { items: [{ country: "Norway" }, { total_photos: 3 }], total: null, page: 0 },
    (client) => client.getMapPlaces({ view: "country", page: 2 }),
    { items: [{ country: "Norway", total_photos: 0, city_total: 0, cities: [] }], total: 1, page: 2, size: 1 },
  ],
  [
    "GET /api/v1/file/map/photos",
    { items: [{ path: "/a.mp4", uni_key: "", name: "a.mp4", duration: 5 }, { name: "b" }], place: { city: "Oslo" } },
    async (client) => {
      const { items, place } = await client.getMapPhotos({ geohashes: ["u3", "u4"] });
      return [items.map(({ path, uni_key, name, duration }) => [path, uni_key, name, duration]), place];
    },
    [[["/a.mp4", undefined, "a.mp4", 5]], { city: "Oslo" }],
  ],
  [
    "GET /api/v1/hardware-connectors/cameras/c1/recording/segments",
    { items: [{ ...segment, secret: 1 }], next_cursor: "" },
    (client) => client.listHardwareCameraRecordings("c1"),
    { items: [segment] },
  ],
  [
    "GET /api/v1/hardware-connectors/cameras/capabilities",
    { data: { live: true, monitoring: "yes" } },
    async (client) =>
      Object.entries(await client.getHardwareCameraRuntimeCapabilities()).flatMap(([name, has]) => (has ? [name] : [])),
    ["live"],
  ],
  [
    "PUT /api/v1/hardware-connectors/cameras/c1/monitoring/events/e1/feedback",
    { event_id: "e1", feedback: "matches", feedback_updated_at: 5 },
    (client) => client.setHardwareCameraEventFeedback("c1", "e1", "matches"),
    { event_id: "e1", feedback: "matches", feedback_updated_at: 5 },
  ],
  [
    "POST /api/v1/hardware-connectors/discover",
    { candidates: [{ candidate_id: "p", type: "printer", name: "P", capabilities: [] }] },
    (client) => client.discoverHardwareV2(),
    { schema_version: "2", capability: "hardware.discovery.v2", candidates: [], partial: false },
  ],
  [
    "GET /api/v1/tv/targets",
    {
      targets: [
        { ...screen, capabilities: [1, "image"] },
        { ...screen, protocol: "airplay" },
      ],
    },
    (client) => client.listTVTargets(),
    [{ ...screen, capabilities: ["image"] }],
  ],
  [
    "GET /api/v1/apps/pantry/store-submission/check",
    submission,
    async (client) => {
      const { can_submit, blockers } = await client.checkAppStoreSubmission("pantry");
      return [can_submit, blockers];
    },
    [false, [{ code: "package_too_large", message: "" }]],
  ],
  [
    "GET /api/v1/apps/admin/store-submissions",
    { items: null, published: { " a1 ": "pantry", a2: "" }, source: "moon" },
    (client) => client.listAppStoreSubmissions({ cached: true }),
    { items: [], apps: [], published: { a1: "pantry" }, source: "unknown" },
  ],
  [
    "GET /api/v1/store/qapps/installs",
    {
      items: [
        { attempt_id: "1", asset_id: "a", operation: "UPDATE", error_code: "quota_exceeded" },
        { attempt_id: "1", asset_id: "b" },
        { attempt_id: "2" },
      ],
    },
    async (client) =>
      (await client.listStoreQappInstalls()).map((one) => [one.asset_id, one.operation, one.error_code]),
    [["a", "update", "unknown"]],
  ],
])("%s answers what can be used", async (request, data, ask, read) => {
  const { client, answer } = await clientForTest();
  answer(request, data);
  expect(await ask(client)).toEqual(read);
});

type Refused = [what: string, request: string | null, data: unknown, ask: Ask, message: string];
const history = "GET /api/v1/hardware-connectors/cameras/c1/recording/segments";
const prepare = "POST /api/v1/hardware-connectors/cameras/c1/recording/prepare";

test.each<Refused>([
  [
    "a damaged link",
    "GET /api/v1/file/voice/identity-links",
    { link },
    (c) => c.getVoiceFaceLinkByVoice(1),
    "invalid voice-face",
  ],
  [
    "a repeated segment",
    history,
    { items: [segment, segment] },
    (c) => c.listHardwareCameraRecordings("c1"),
    "history_invalid",
  ],
  [
    "another camera's segment",
    history,
    { items: [{ ...segment, camera_id: "c2" }] },
    (c) => c.listHardwareCameraRecordings("c1"),
    "history_invalid",
  ],
  ["a bad cursor", null, null, (c) => c.listHardwareCameraRecordings("c1", { cursor: "a/b" }), "history_query_invalid"],
  [
    "another retention",
    prepare,
    { session_id: "r", retention_days: 30 },
    (c) => c.prepareHardwareCameraRecording("c1", { retentionDays: 7 }),
    "retention_mismatch",
  ],
  [
    "a television that is off",
    "PUT /api/v1/tv/targets/t/connection",
    { ...screen, connection_state: "offline" },
    (c) => c.setTVTargetConnected("t", true),
    "invalid_tv_target_response",
  ],
  [
    "a page without items",
    "GET /api/v1/native-apps",
    {},
    (c) => c.listNativeApps(),
    "unexpected /api/v1/native-apps response shape",
  ],
  [
    "another app",
    "POST /api/v1/native-apps/photos/install",
    { ...app, id: "album" },
    (c) => c.installNativeApp("photos"),
    "response shape",
  ],
  ["no change", null, null, (c) => c.updateNativeApp("photos", {}), "nothing to update"],
  [
    "a meeting that isn't one",
    "GET /api/v1/file/record/m1",
    { meeting: {} },
    (c) => c.getMeeting("m1"),
    "unexpected meeting response",
  ],
  [
    "an unknown upload failure",
    null,
    null,
    (c) => c.reportMeetingUploadFailure("m1", "checksum_mismatch" as never),
    "invalid upload failure code",
  ],
  [
    "nobody to attach",
    null,
    null,
    (c) => c.renameMeetingSpeakerWithVoice("m1", "A", { voice_library_action: "attach_existing" }),
    "person id is required",
  ],
  ["nameless", null, null, (c) => c.renameMeetingSpeakerWithVoice("m1", "A", {}), "name is required"],
  [
    "a group id that is too long",
    null,
    null,
    (c) => c.assignPendingVoiceGroup("g".repeat(129), 1, [{ meetingId: "m1", speakerLabel: "A" }]),
    "group id is required",
  ],
  ["no speakers", null, null, (c) => c.assignPendingVoiceGroup("g", 1, []), "select 1–200 sources"],
])("%s is refused", async (_, request, data, ask, message) => {
  const { client, answer, asked } = await clientForTest();
  if (request) answer(request, data);
  await expect(ask(client)).rejects.toThrow(message);
  expect(asked()).toHaveLength(request ? 1 : 0);
});

test("a meeting is made, changed, copied and found", async () => {
  const { client, asked } = await clientForTest();
  const { id } = await client.createMeeting({ title: "Roof" });
  await client.uploadMeetingAudio(id, new File(["sound"], "roof.wav"), undefined, 12);
  const { speaker_names } = await client.renameMeetingSpeakerWithVoice(id, "A/1", { name: "Ann" });
  expect(JSON.parse(speaker_names)).toEqual({ "A/1": "Ann" });
  expect(await client.retryMeetingAsNew(id)).toMatchObject({ retry_of: id, title: "Roof" });
  expect((await client.listMeetings(500, -1, " ", true, "chronological")).map(({ title }) => title)).toEqual([
    "Roof",
    "Roof",
  ]);
  expect(asked().slice(1)).toEqual([
    `POST /api/v1/file/record/${id}/audio?source_mtime=12`,
    `POST /api/v1/file/record/${id}/speakers/A%2F1/rename`,
    `POST /api/v1/file/record/${id}/retry-as-new`,
    "GET /api/v1/file/record?limit=100&offset=0&order=chronological&view=list",
  ]);
});

test("nobody waits longer for the device's token than for what was asked", async () => {
  const { client } = await clientForTest();
  const waited: unknown[] = [];
  const ensureAuth = (options?: EnsureAuthOptions) => {
    waited.push(options?.timeoutMs);
    return Promise.reject(new Error("no token"));
  };
  const meetings = createMeetingsDomain({ ...client, ensureAuth });
  const report = meetings.reportMeetingUploadFailure("m1", "client_upload_abandoned", { timeoutMs: 5000 });
  await expect(Promise.any([meetings.listMeetings(), report])).rejects.toThrow();
  expect(waited).toEqual([5000, 10_000]);
});

test("an order whose answer was lost runs once", async () => {
  const { client, world } = await clientForTest();
  const order = { path: "/api/v1/file/record", method: "POST", withAuth: true, body: {}, ...keyed("k-1") };
  expect(await client.rawFetch(order)).toEqual(await client.rawFetch(order));
  expect(world.journal.entries.filter(({ path, executed }) => path === order.path && executed)).toHaveLength(1);
  expect(await client.listMeetings()).toHaveLength(1);
});

test("a known voice takes a whole group at once, or one after the other on an older device", async () => {
  const { client, answer, asked } = await clientForTest();
  const speakers = Array.from({ length: 21 }, (_, at) => ({ meetingId: "m", speakerLabel: `S${at}` }));
  await expect(client.assignPendingVoiceGroup("g", 1, speakers)).rejects.toThrow("select 1–20 sources");
  answer("GET /api/v1/file/voice/config", {});
  answer("POST /api/v1/file/record/m/speakers/S0/apply-voice-person", {});
  await expect(client.assignPendingVoiceGroup("g", 1, speakers)).rejects.toThrow();
  expect(asked().slice(2)).toEqual([0, 1].map((at) => `POST /api/v1/file/record/m/speakers/S${at}/apply-voice-person`));
});

test("voice and face are linked, and a link is changed only as the user saw it", async () => {
  const { client } = await clientForTest();
  const sent: unknown[] = [];
  const voices = createVoicesDomain({
    ...client,
    rawFetch: ({ method, path, body }) => {
      sent.push([method, path, JSON.parse(JSON.stringify(body ?? null))]);
      return Promise.resolve({ link: null });
    },
  });
  const pair = { voice_person_id: 1, face_cluster_id: 2 };
  const links = "/api/v1/file/voice/identity-links";
  await voices.putVoiceFaceLink({ ...pair, canonical_name: "Ann" });
  await voices.putVoiceFaceLink({ ...pair, canonical_name: "Ann", expected_revision: 4 });
  await voices.renameVoiceFaceLink({ ...pair, name: "Anna", expected_revision: 5 });
  await voices.unlinkVoiceFaceLink({ ...pair, expected_revision: 6 });
  expect(sent).toEqual([
    ["PUT", links, { ...pair, canonical_name: "Ann" }],
    ["PUT", links, { ...pair, canonical_name: "Ann", expected_revision: 4 }],
    ["PATCH", links, { ...pair, name: "Anna", expected_revision: 5 }],
    ["DELETE", `${links}?voice_person_id=1&face_cluster_id=2&expected_revision=6`, null],
  ]);
});

test("the share's password is made only after the caller's last step", async () => {
  const { client, asked } = await clientForTest();
  const refuse = () => Promise.reject(new Error("changed my mind"));
  await expect(client.createDavCredential("", "", { beforeDispatch: refuse })).rejects.toThrow("changed my mind");
  expect(asked()).toEqual([]);
  await client.createDavCredential("Notes");
  expect(await client.listDavCredentials()).toMatchObject([{ label: "Notes" }]);
  expect(await client.setAgentDataAccess("a/b", "read")).toEqual({ level: "read" });
  expect(await client.getAgentDataAccess("a/b")).toEqual({ level: "read" });
});

test("one reader of meetings", () => {
  const read = (more: object) => normalizeMeeting({ ...meeting, ...more });
  expect(
    read({ report_json: null, speaker_count: 12.7, duration_sec: 1e9, audio_path: `/${"a".repeat(1000)}` }),
  ).toMatchObject({
    report_json: null,
    speaker_count: 12,
    duration_sec: 86_400,
    audio_path: "",
  });
  expect(read({ speaker_count: "5" })).not.toHaveProperty("speaker_count");
  expect(read({})).not.toHaveProperty("report_json");
  const paths = ["/a/b", "a/b", "/", "/a//b", "/a/../b", "/a/", "/a\\b"];
  expect(paths.filter((path) => safeAbsoluteNasPath(path))).toEqual(["/a/b"]);
});

test.each([
  [Array.from({ length: 120 }, () => ({})), 50, 100, [20, 120, false, 120]],
  [{ items: Array.from({ length: 100 }, () => ({})) }, 50, 0, [50, 100, true, 50]],
  [{ items: Array.from({ length: 50 }, () => ({})), next_offset: 50 }, 50, 0, [50, 50, true, 50]],
  [{ items: Array.from({ length: 30 }, () => ({})), next_offset: 30 }, 50, 0, [30, 30, false, 30]],
  [{ items: Array.from({ length: 30 }, () => ({})), next_offset: null }, 50, 50, [30, 80, false, 80]],
  [null, 50, 0, [0, 0, false, undefined]],
])("an album of an older or newer device is one page (%#)", (answer, limit, offset, expected) => {
  const page = albumPage({ limit, offset })(answer);
  expect([page?.items.length, page?.total, page?.has_more, page?.next_offset]).toEqual(expected);
});

test("a place on the map is named whole", async () => {
  const { client, asked } = await clientForTest();
  await client.getMapClusters({ min_lat: -1.5, max_lat: 0, min_lon: 2, max_lon: 3, zoom: 0 });
  await client.getMapPlaces({ view: "country", city_size: 3 });
  await client.getMapPlacePhotos({ country: "Norway", province: "", city: "", page: 2 });
  expect(asked()).toEqual([
    "GET /api/v1/file/map/clusters?min_lat=-1.5&max_lat=0&min_lon=2&max_lon=3&zoom=0",
    "GET /api/v1/file/map/places?view=country&city_size=3",
    "GET /api/v1/file/map/places/photos?country=Norway&province=&city=&page=2",
  ]);
});

test("what devices say of drafts, restores and refusals", () => {
  expect(normalizeDraft({ name: "nameless id" })).toBeUndefined();
  expect(normalizeVersionRestore({ app: "pantry", restore: { state: "thawing" } })).toMatchObject({
    app_name: "pantry",
    state: "thawing",
    attempt: 0,
  });
  const refused = { reason: "store_submit_refused", blockers: [{ code: "spec_missing" }, {}] };
  const refusal = appStoreSubmitRefusal(new LocalServerError(422, "refused", refused));
  expect(refusal).toMatchObject({ app: "", can_submit: false, blockers: [{ code: "spec_missing" }] });
  expect(appStoreSubmitRefusal(new LocalServerError(422, "refused", { reason: "other" }))).toBeUndefined();
  const errors = [new LocalHttpError(404), new Error("HTTP 405: no"), new Error("HTTP 4040"), new LocalHttpError(500)];
  expect(errors.map(isMeetingActionUnsupported)).toEqual([true, true, false, false]);
});
