import { posix } from "node:path";
import { FileType } from "#shared/device-files.ts";
import { constant, count, filledText, list, oneOf, optional, or, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { agentHomesOf } from "../agents/agent-homes.ts";
import { type Endpoint, endpoint } from "../device.ts";
import { sceneOf } from "../files/drawn/draw.ts";
import { showsAll } from "../files/drawn/meanings.ts";
import { isAbout, linesInPicture, wordsIn } from "../files/contents.ts";
import type { FileEntry } from "../files/entry.ts";
import { entryOf } from "../files/folder.ts";
import { notFound, ok, refusal } from "../replies.ts";
import { freeId, tagsOf, withTags } from "../tags.ts";
import { indexed, newest } from "./file-index.ts";
import { isUnprocessed } from "./file-work.ts";

const TAGS = "/api/v1/file/tags";
/** So many pictures that have nothing to do with it. */
const OTHERS = 5;
const path = filledText(4096);
const tagFields = record({ name: optional(filledText(100)), color: optional(text(32)) });
const tagged = record({ path, tag_id: count });

/** What names no version of its contract is refused. */
const contract_version = constant(1);

/** Tags, rights, and what the device has found out about its files. */
const accessRule = record({
  contract_version,
  agent_id: text(128),
  path,
  scope: oneOf("path", "subtree"),
  effect: oneOf("allow", "deny"),
});

export const fileKnowledgeEndpoints: Endpoint[] = [
  endpoint("GET", TAGS, noBody, (_, device) => ok([...tagsOf(device).catalogue.values()])),
  endpoint("POST", TAGS, record({ name: filledText(100), color: optional(text(32)) }), ({ body }, device) => {
    const { catalogue } = tagsOf(device);
    // One that is there already is as good as a new one.
    const known = [...catalogue.values()].find(({ name }) => name === body.name);
    if (known) return ok(known);
    const tag = { id: freeId(catalogue), ...body };
    catalogue.set(tag.id, tag);
    return ok(tag);
  }),
  endpoint("PUT", `${TAGS}/:id`, tagFields, ({ params, body }, device) => {
    const { catalogue } = tagsOf(device);
    const tag = catalogue.get(Number(params.id));
    if ([...catalogue.values()].some((other) => other !== tag && other.name === body.name))
      return refusal(409, "tag exists", { type: "conflict" });
    return tag ? ok(Object.assign(tag, body)) : notFound("tag not found");
  }),
  endpoint("DELETE", `${TAGS}/files`, tagged, ({ body }, device) => {
    tagsOf(device).files.get(body.tag_id)?.delete(body.path);
    return ok();
  }),
  endpoint("DELETE", `${TAGS}/:id`, noBody, ({ params }, device) => {
    tagsOf(device).files.delete(Number(params.id));
    return tagsOf(device).catalogue.delete(Number(params.id)) ? ok() : notFound("tag not found");
  }),
  endpoint("POST", `${TAGS}/files`, tagged, ({ body }, device) => {
    const { catalogue, files } = tagsOf(device);
    if (!catalogue.has(body.tag_id)) return notFound("tag not found");
    files.set(body.tag_id, (files.get(body.tag_id) ?? new Set()).add(body.path));
    return ok();
  }),
  endpoint(
    "POST",
    `${TAGS}/files/list`,
    record({ tag_id: count, index: or(count, 1), size: or(count, 50) }),
    async ({ body }, device) => {
      const paths = [...(tagsOf(device).files.get(body.tag_id) ?? [])];
      const found = (await Promise.all(paths.map((at) => entryOf(device.files, at)))).flatMap((entry) => entry ?? []);
      const start = (Math.max(body.index, 1) - 1) * body.size;
      const content = withTags(device, found.slice(start, start + body.size));
      return ok({ total: found.length, content, index: body.index, size: body.size });
    },
  ),

  // Newer forms of older calls; the gateway names them as contracts.
  endpoint("GET", "/api/v1/file/recent-activity", noBody, async ({ query }, device) => {
    const found = await newest(device, Number(query.get("limit")));
    const items = found.map((item) => ({ ...item, accessed_at: item.mtime }));
    return ok({ contract_version: 1, items, total: (await indexed(device, {})).length });
  }),
  endpoint(
    "POST",
    "/api/v1/file/semantic-search",
    record({
      contract_version,
      query: filledText(2048),
      type: text(16),
      limit: count,
      allowed_paths: optional(list(path, 64)),
    }),
    async ({ body: { query, type, limit, allowed_paths: paths } }, device) => {
      const searched_types = type === "all" ? ["image", "document"] : [type];
      const kinds = { image: FileType.Image, document: FileType.Document } as Record<string, number>;
      const types = searched_types.map((name) => kinds[name] ?? 0);
      const all = (await indexed(device, { types, paths })).toReversed();
      const hits = all.filter(({ filename }) => filename.toLowerCase().includes(query.toLowerCase()));
      const items = hits.slice(0, limit).map(({ path: where, filename, file_type }) => ({
        type: file_type === FileType.Image ? "image" : "document",
        path: where,
        filename,
        score: 1,
      }));
      return ok({ contract_version: 1, items, total: hits.length, searched_types, partial: false });
    },
  ),
  ...(["PUT", "DELETE"] as const).map((method) =>
    endpoint(method, "/api/v1/file/bookmarks", record({ contract_version, path }), async ({ body }, { files }) => {
      const kind = (await entryOf(files, body.path))?.is_dir ? "directory" : "file";
      return ok({ contract_version: 1, path: body.path, kind, bookmarked: method === "PUT" });
    }),
  ),
  endpoint("GET", "/api/v1/file/access-rules", noBody, ({ query }, device) =>
    ok({ rules: agentHomesOf(device).of(query.get("agent_id") ?? "").rules }),
  ),
  endpoint("PUT", "/api/v1/file/access-rules", accessRule, ({ body }, device) => {
    const { agent_id, contract_version: _version, ...rule } = body;
    const home = agentHomesOf(device).of(agent_id);
    home.rules = [...home.rules.filter((known) => known.path !== rule.path), rule];
    device.onChange();
    return ok({ ...body, persistent: true });
  }),

  endpoint("POST", "/api/v1/file/permissions/grant", record({ path, scope: text(16) }), () => ok()),
  endpoint("POST", "/api/v1/file/permissions/deny", record({ path }), () => ok()),

  endpoint("GET", "/api/v1/file/recent", noBody, async ({ query }, device) =>
    ok({ content: await newest(device, Number(query.get("limit") ?? 20)) }),
  ),
  endpoint(
    "POST",
    "/api/v1/file/index/ai-search",
    record({ q: text(2048), limit: or(count, 30) }),
    async ({ body: { q, limit } }, device) => {
      const hits = [];
      const wordsOf = async (entry: FileEntry) =>
        isUnprocessed(device, entry.path, "document", "ocr") ? "" : (await wordsIn(device.files, entry)).text;
      for (const entry of (await indexed(device, {})).toReversed()) {
        const picture = device.files.drawn?.find(entry.path);
        const isFound = picture
          ? showsAll(sceneOf(picture), q)
          : isAbout(`${entry.filename} ${await wordsOf(entry)}`, q);
        if (!isFound || (!picture && !q.trim())) continue;
        const { filename: name, file_type, size, created_at } = entry;
        hits.push({ path: posix.dirname(entry.path), name, file_id: entry.path, file_type, size, created_at });
        if (hits.length >= limit) break;
      }
      return ok({ hits });
    },
  ),
  // The nearest first, whatever it is: the photo itself, those of the same scene, and then others that only lie next to it.
  endpoint(
    "POST",
    "/api/v1/file/index/similar-images",
    record({ path, limit: or(count, 30) }),
    async ({ body }, device) => {
      const asked = device.files.drawn?.find(body.path);
      if (!asked) return ok({ hits: [] });
      const scene = sceneOf(asked);
      const near: { distance: number }[] = [];
      const far: { distance: number }[] = [];
      for (const entry of (await indexed(device, { types: [1] })).toReversed()) {
        const picture = device.files.drawn?.find(entry.path);
        const isAlike = picture !== undefined && sceneOf(picture) === scene;
        if (!isAlike && far.length >= OTHERS) continue;
        const { filename: name, file_type, size, created_at } = entry;
        const hit = { path: posix.dirname(entry.path), name, file_id: entry.path, file_type, size, created_at };
        const distance = picture === asked ? 0 : isAlike ? 0.04 + (picture.look % 25) / 100 : 0.41 + far.length / 100;
        (isAlike ? near : far).push({ ...hit, distance });
        if (near.length + OTHERS >= body.limit) break;
      }
      return ok({ hits: [...near, ...far].toSorted((a, b) => a.distance - b.distance) });
    },
  ),
  endpoint("GET", "/api/v1/file/index/ocr-result", noBody, async ({ query }, { files }) => {
    const entry = await entryOf(files, query.get("path") ?? "");
    const lines = linesInPicture(entry?.filename ?? "");
    const text = lines.map((line) => line.text).join("\n");
    return ok({ found: lines.length > 0, text, lines, ocr_at: entry?.mtime ?? 0 });
  }),
];
