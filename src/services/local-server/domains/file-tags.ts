import { nasFileItem } from "#shared/device-files.ts";
import { anything, finite, isRecord, list, openRecord, or } from "#shared/readers.ts";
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

const tag = openRecord({ id: numberOrName });

const TAGS = "/api/v1/file/tags";
const tagged = (path: string, tagId: TagId) => ({ path: normalizeNasPath(path), tag_id: Number(tagId) });

export const createFileTagsDomain = domain({
  /** As the device sends them, bare or in a record. */
  listFileTags: () => call("GET", TAGS, { reads: or(anything, []) }),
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
