import { count, filledText, from, list, oneOf, optional, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import type { Reply } from "../../http/serve.ts";
import { appsOf, type SimulatedApp } from "../apps/apps.ts";
import {
  type BesidePart,
  besideOf,
  guideOf,
  lacksBeside,
  rotateSession,
  sessionsOf,
  writeGuide,
} from "../apps/beside.ts";
import { patchOf } from "../apps/line-diff.ts";
import { taskBoard, taskEvents } from "../apps/tasks.ts";
import {
  type AppVersion,
  beginRestore,
  changesOf,
  currentVersion,
  hashOf,
  rollback,
  versionBefore,
  versionsOf,
} from "../apps/versions.ts";
import type { Device, Endpoint } from "../device.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { eventStream, unnamedEvents } from "../streamed.ts";
import { ofApp } from "./apps.ts";

/** As a device answers that has never heard of the address. */
const noRoute: Reply = { status: 404, json: { code: 404, msg: "404 page not found" } };

type Answer<Body> = (app: SimulatedApp, body: Body, device: Device, asked: Asked) => Reply;
type Asked = { query: URLSearchParams; params: Record<string, string> };
const unless =
  <Body>(part: BesidePart, answer: Answer<Body>): Answer<Body> =>
  (app, body, device, asked) =>
    lacksBeside(device).has(part) ? noRoute : answer(app, body, device, asked);

const isConfig = (path: string) => path === "spec.yaml";

const grouped = ({ files }: AppVersion, isWithHash: boolean) => {
  const rows = [...files].map(([path, content]) => ({
    path,
    size: Buffer.byteLength(content),
    ...(isWithHash && { hash: hashOf(content) }),
  }));
  return [
    { key: "source", files: rows.filter(({ path }) => !isConfig(path)), truncated: false },
    { key: "config", files: rows.filter(({ path }) => isConfig(path)), truncated: false },
  ];
};

const logOf = (device: Device, { name }: SimulatedApp) => appsOf(device).logs.get(name) ?? "";

const withVersion = (answer: (version: AppVersion, device: Device, app: SimulatedApp, asked: Asked) => Reply) =>
  unless("versions", (app: SimulatedApp, _: null, device: Device, asked: Asked) => {
    const version = versionsOf(device, app).list.find(({ commit }) => commit === asked.params["commit"]);
    return version ? answer(version, device, app, asked) : notFound("no such version");
  });

const fileAt = (files: ReadonlyMap<string, string>, path: string): Reply => {
  const content = files.get(path);
  return content === undefined ? notFound("no such file") : ok({ path, size: Buffer.byteLength(content), content });
};

const stale = refusal(409, "the app has changed", { code: 10_014 });

/** What stands beside an app: its agent's conversation, its files and versions, its tasks and its first guide. */
export const besideAppEndpoints: Endpoint[] = [
  ofApp(
    "GET",
    "/sessions",
    noBody,
    unless("sessions", (app, _, device) => {
      const { current, archived } = sessionsOf(device, app);
      return ok({ current, archived });
    }),
  ),
  ofApp(
    "POST",
    "/sessions/rotate",
    record({ reason: filledText(64), title: optional(text(200)) }),
    unless("sessions", (app, { reason, title }, device) => ok(rotateSession(device, app, reason, title))),
  ),
  ofApp("PUT", "/dedicated-session", record({ id: from("session_id", filledText(512)) }), (app, { id }, device) => {
    if (!device.chat.sessions.has(id)) return notFound("no such conversation");
    const beside = besideOf(device, app);
    beside.current ??= { id, started_at: new Date(device.world.now()).toISOString() };
    return ok({ session_id: beside.current.id });
  }),

  ofApp(
    "GET",
    "/versions",
    noBody,
    unless("versions", (app, _, device) => {
      const { list: versions, revision } = versionsOf(device, app);
      return ok({
        revision,
        items: versions.map(({ files: _files, isBuilt, ...version }) => {
          const current = version.version_id === app.current_version_id;
          return {
            ...version,
            current,
            rollbackable: !current && isBuilt,
            rollback_blocked: current ? "current" : isBuilt ? "" : "binary_pruned",
          };
        }),
      });
    }),
  ),
  ofApp(
    "GET",
    "/versions/:commit/files",
    noBody,
    withVersion((version) => ok({ groups: grouped(version, true) })),
  ),
  ofApp(
    "GET",
    "/versions/:commit/file",
    noBody,
    withVersion(({ files }, _device, _app, { query }) => fileAt(files, query.get("path") ?? "")),
  ),
  ofApp(
    "GET",
    "/versions/:commit/diff",
    noBody,
    withVersion((version, device, app, { query }) => {
      if (lacksBeside(device).has("changes")) return noRoute;
      const path = query.get("path") ?? "";
      const base = versionBefore(versionsOf(device, app), version);
      return ok({ patch: patchOf(path, base?.files.get(path), version.files.get(path)) });
    }),
  ),
  ofApp(
    "GET",
    "/versions/:commit/changes",
    noBody,
    withVersion((version, device, app) => {
      if (lacksBeside(device).has("changes")) return noRoute;
      const base = versionBefore(versionsOf(device, app), version);
      return ok(base ? { base: base.commit, changes: changesOf(version, base) } : { base: "", changes: [] });
    }),
  ),
  ofApp("GET", "/source", noBody, (app, _, device) => {
    const log = logOf(device, app);
    return ok({
      groups: [
        ...grouped(currentVersion(device, app), false),
        { key: "install", files: [{ path: `bin/${app.name}`, size: 8_400_000 }], truncated: false },
        { key: "data", files: [{ path: "app.db", size: 40_960 }], truncated: false },
        { key: "logs", files: [{ path: "app.log", size: Buffer.byteLength(log) }], truncated: false },
        { key: "exports", files: [], truncated: false },
      ],
    });
  }),
  ofApp("GET", "/source/file", noBody, (app, _, device, { query }) => {
    const path = query.get("path") ?? "";
    if (query.get("group") === "logs") return fileAt(new Map([["app.log", logOf(device, app)]]), path);
    return fileAt(currentVersion(device, app).files, path);
  }),

  ofApp(
    "POST",
    "/rollback",
    record({ version_id: filledText(200), revision: count }),
    unless("versions", (app, { version_id, revision }, device) => {
      const outcome = rollback(device, app, version_id, revision);
      return outcome === "refused" ? stale : ok({ already_done: outcome === "already", migrations_differed: false });
    }),
  ),
  ofApp(
    "GET",
    "/restore",
    noBody,
    unless("versions", (app, _, device) => ok({ app: app.name, restore: versionsOf(device, app).restore ?? null })),
  ),
  ofApp(
    "POST",
    "/restore",
    record({ commit: filledText(200), revision: count, note: optional(text(1000)) }),
    unless("versions", (app, { commit, revision }, device) => {
      const restore = beginRestore(device, app, commit, revision);
      if (restore === "busy") return refusal(500, "another one is being built", { code: 500 });
      if (restore === "missing") return refusal(404, "no such version", { code: 20_007, type: "not_found" });
      return restore === "stale" ? stale : ok({ app: app.name, restore });
    }),
  ),

  ofApp("GET", "/tasks", noBody, (app, _, device) => ok(taskBoard(device, app))),
  ofApp(
    "GET",
    "/tasks/events",
    noBody,
    unless("live tasks", (app, _, device) =>
      (device.world.otherForms ? unnamedEvents : eventStream)(() => taskEvents(device, app)),
    ),
  ),

  ofApp(
    "GET",
    "/guide",
    noBody,
    unless("guide", (app, _, device) => ok(guideOf(device, app))),
  ),
  ofApp(
    "PUT",
    "/guide",
    record({
      instance: filledText(400),
      state: oneOf("seen", "introduced"),
      reported_missing: list(filledText(200)),
    }),
    unless("guide", (app, body, device) => {
      const written = writeGuide(device, app, body);
      return written ? { status: 200, json: written } : refusal(409, "the app was installed anew");
    }),
  ),
];
