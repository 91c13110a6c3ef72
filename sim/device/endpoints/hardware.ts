import { anything, count, flag, openRecord, optional, or, plainRecord, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { type Device, type Endpoint, endpoint } from "../device.ts";
import { scenes } from "../files/drawn/scenes.ts";
import { hardwareCatalogue } from "../hardware/catalogue.ts";
import { livePiece, livePlaylist } from "../hardware/live-picture.ts";
import { type Camera, thingsOf } from "../hardware/things.ts";
import { notFound, ok, refusal } from "../replies.ts";

const HARDWARE = "/api/v1/hardware-connectors";
const CAMERAS = `${HARDWARE}/cameras`;

export const thingRefusals = {
  unreachable: refusal(502, "nothing answers there", { type: "unreachable" }),
  refused: refusal(422, "the password was refused", { type: "credentials" }),
};

const cameraDraft = openRecord({
  camera_id: text(64),
  name: text(80),
  host: text(256),
  port: count,
  path: or(text(512), ""),
  transport: or(text(16), "rtsp"),
});

function pictureOf(device: Device, { host }: Camera): string {
  const scene = thingsOf(device).sceneOf(host);
  const picture = scenes().pictures.find(({ name }) => name === scene);
  return `data:image/jpeg;base64,${picture?.small.toString("base64") ?? ""}`;
}

const played = (type: string, bytes: Uint8Array | string): Reply => ({
  status: 200,
  headers: { "content-type": type, "cache-control": "no-store" },
  bytes,
});

/** Cameras, the television, and what else the device finds by itself. */
export const hardwareEndpoints: Endpoint[] = [
  endpoint("GET", `${HARDWARE}/apple-health/sources`, noBody, (_, device) =>
    ok({ sources: thingsOf(device).healthSources }),
  ),
  endpoint("GET", `${HARDWARE}/catalog`, noBody, () => ok(hardwareCatalogue)),
  endpoint("POST", `${HARDWARE}/discover`, plainRecord, ({ body }, device) => {
    const types = body["requested_types"];
    const things = thingsOf(device);
    const screen = things.television;
    const found = [
      ...things.found(),
      {
        candidate_id: screen.target_id,
        type: "tv",
        name: screen["display_name"],
        capabilities: screen["capabilities"],
        connection_status: screen.connection_state,
      },
    ];
    return ok({ candidates: found.filter(({ type }) => !Array.isArray(types) || types.includes(type)) });
  }),
  endpoint("GET", CAMERAS, noBody, (_, device) => ok({ cameras: [...thingsOf(device).cameras.values()] })),
  endpoint("GET", `${CAMERAS}/capabilities`, noBody, () =>
    ok({
      live: true,
      recording: true,
      monitoring: true,
      recording_retention: true,
      monitoring_visual_consent: true,
    }),
  ),
  endpoint("POST", `${CAMERAS}/test-draft`, cameraDraft, ({ body }, device) => {
    const things = thingsOf(device);
    const known = things.cameras.get(body.camera_id);
    const answer = things.ask("camera", body, known?.host === body.host);
    if (typeof answer === "string") return thingRefusals[answer];
    const { camera_id, name, host, port, path, transport } = body;
    const enabled = known?.enabled ?? false;
    const camera: Camera = {
      camera_id,
      name,
      host,
      port,
      path,
      transport,
      enabled,
      status: enabled ? "enabled" : "tested",
      source_revision: (known?.source_revision ?? 0) + 1,
    };
    things.cameras.set(camera_id, camera);
    return ok({ camera, preview_data_uri: pictureOf(device, camera) });
  }),
  endpoint("PUT", `${CAMERAS}/:id/enabled`, record({ enabled: flag }), ({ params, body }, device) => {
    const camera = thingsOf(device).cameras.get(params.id);
    if (!camera) return notFound("no such camera");
    return ok(Object.assign(camera, { enabled: body.enabled, status: body.enabled ? "enabled" : "tested" }));
  }),
  endpoint("DELETE", `${CAMERAS}/:id`, noBody, ({ params }, device) =>
    thingsOf(device).cameras.delete(params.id) ? ok() : notFound("no such camera"),
  ),
  endpoint("GET", `${CAMERAS}/:id/live/:piece`, noBody, ({ params, query }, device) => {
    const camera = thingsOf(device).cameras.get(params.id);
    if (!camera?.enabled) return notFound("no such camera");
    if (thingsOf(device).away.has(camera.host)) return thingRefusals.unreachable;
    const scene = thingsOf(device).sceneOf(camera.host);
    if (params.piece === "index.m3u8")
      return played("application/vnd.apple.mpegurl", livePlaylist(scene, Date.now(), query.get("token") ?? ""));
    const piece = livePiece(scene, params.piece);
    return piece ? played("video/mp4", piece) : notFound("no such piece");
  }),
  ...(["camera", "printer"] as const).flatMap((kind) => [
    endpoint("GET", `${HARDWARE}/${kind}s/agents/:agent/access`, noBody, ({ params }, device) =>
      ok({ level: thingsOf(device).access.get(`${kind} ${params.agent}`) ?? "off" }),
    ),
    endpoint("PUT", `${HARDWARE}/${kind}s/agents/:agent/access`, record({ level: text(16) }), (asked, device) => {
      thingsOf(device).access.set(`${kind} ${asked.params.agent}`, asked.body.level);
      return ok(asked.body);
    }),
  ]),
  endpoint("GET", "/api/v1/tv/targets", noBody, (_, device) => ok({ targets: [thingsOf(device).television] })),
  endpoint("POST", "/api/v1/tv/discover", noBody, (_, device) => ok({ targets: [thingsOf(device).television] })),
  endpoint("PUT", "/api/v1/tv/targets/:id/connection", record({ connected: flag }), ({ params, body }, device) => {
    const target = thingsOf(device).television;
    if (params.id !== target.target_id) return notFound("no such television");
    return ok(Object.assign(target, { connection_state: body.connected ? "connected" : "available" }));
  }),
  endpoint("POST", "/api/v1/tv/sessions", plainRecord, ({ body }) => ({
    ...ok({ ...body, session_id: "show-1" }),
    status: 201,
  })),
  endpoint("POST", "/api/v1/tv/sessions/:id/actions", record({ action: optional(anything) }), ({ params }) =>
    ok({ session_id: params.id }),
  ),
];
