import { nasFileItem } from "#shared/device-files.ts";
import { finite, isRecord, list, openRecord, or } from "#shared/readers.ts";
import { call, domain, path as pathOf } from "../device-call.ts";
import { normalizeNasPath } from "../file-addresses.ts";
import { whenMissing } from "../missing-route.ts";
import { numberOrName } from "./readers.ts";

/** Files can't be found by their tags on this device. */
export class TagFilesListNotSupportedError extends Error {
  override readonly name = "TagFilesListNotSupportedError";
}

type TagId = string | number;
type TagFields = { name?: string | undefined; color?: string | undefined };

/** A mark that files can carry. Devices keep the names on the files. */
export type FileTag = { id: string; name: string; color?: string; count?: number };

const text = (value: unknown): string | undefined => (typeof value === "string" && value.trim() ? value : undefined);
const identifier = (value: unknown): string | undefined =>
  typeof value === "number" && Number.isFinite(value) ? String(value) : text(value);

function tagOf(raw: Readonly<Record<string, unknown>>, id: string, name: string): FileTag {
  const [color, count] = [text(raw["color"]), finite(raw["count"]) ?? finite(raw["file_count"])];
  return { id, name, ...(color && { color }), ...(count !== undefined && { count }) };
}

/** As the device sends them, bare or in a record. */
function fileTags(payload: unknown): FileTag[] {
  const lists = isRecord(payload)
    ? [payload["tags"], payload["items"], payload["content"], payload["list"]]
    : [payload];
  const tags = new Map<string, FileTag>();
  for (const raw of (lists.find(Array.isArray) as unknown[] | undefined) ?? []) {
    if (!isRecord(raw)) continue;
    const name = text(raw["name"]) ?? text(raw["label"]) ?? text(raw["title"]);
    const id = identifier(raw["id"]) ?? identifier(raw["slug"]) ?? name;
    if (name !== undefined && id !== undefined && !tags.has(id)) tags.set(id, tagOf(raw, id, name));
  }
  return [...tags.values()];
}

/** Those of a file. */
export function itemTags(tags: unknown): FileTag[] {
  if (!Array.isArray(tags)) return [];
  return (tags as unknown[]).flatMap((raw) => {
    if (typeof raw === "string") return { id: raw, name: raw };
    if (!isRecord(raw)) return [];
    const { id: given, name } = raw;
    const id = identifier(given);
    return id === undefined || typeof name !== "string" ? [] : tagOf(raw, id, name);
  });
}

const tag = openRecord({ id: numberOrName });

const TAGS = "/api/v1/file/tags";
const tagged = (path: string, tagId: TagId) => ({ path: normalizeNasPath(path), tag_id: Number(tagId) });

export const createFileTagsDomain = domain({
  listFileTags: () => call("GET", TAGS, { reads: fileTags }),
  createFileTag: (fields: TagFields & { name: string }) => call("POST", TAGS, { body: fields, reads: tag }),
  /** Null when the device says no more than yes. */
  updateFileTag: (tagId: TagId, changes: TagFields) =>
    call("PUT", TAGS + pathOf`/${tagId}`, { body: changes, reads: or(tag, null) }),
  deleteFileTag: (tagId: TagId) => call("DELETE", TAGS + pathOf`/${tagId}`),
  addFileTag: (path: string, tagId: TagId) => call("POST", `${TAGS}/files`, { body: tagged(path, tagId) }),
  removeFileTag: (path: string, tagId: TagId) => call("DELETE", `${TAGS}/files`, { body: tagged(path, tagId) }),

  listFilesByTag: (tagId: TagId, { index = 1, size = 50 }: { index?: number; size?: number } = {}) =>
    call("POST", `${TAGS}/files/list`, {
      body: { tag_id: Number(tagId), index, size },
      changesNothing: true,
      failure: whenMissing(TagFilesListNotSupportedError),
      reads: (answer) => {
        const page = isRecord(answer) ? answer : {};
        const content = list(nasFileItem)(page["content"]) ?? [];
        const numberIn = (name: string, fallback: number) => finite(page[name]) ?? fallback;
        return {
          total: numberIn("total", content.length),
          content,
          index: numberIn("index", index),
          size: numberIn("size", size),
        };
      },
    }),
});
