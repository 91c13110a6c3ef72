import { createHash } from "node:crypto";
import { createGunzip } from "node:zlib";
import { isRecord, readJson, plainRecord } from "#shared/readers.ts";
import type { Reply } from "../../http/serve.ts";
import type { Device } from "../device.ts";
import { ok, refusal } from "../replies.ts";
import { appsOf, findApp, newApp } from "./apps.ts";

const HEAD = 512;
const LARGEST_MANIFEST = 128 * 1024;

/** The first file of a package, which says what is in it. */
async function manifestOf(bytes: Buffer): Promise<Record<string, unknown> | undefined> {
  const unpacked: Buffer[] = [];
  let length = 0;
  const stream = createGunzip();
  stream.end(bytes.subarray(0, 1024 * 1024));
  try {
    for await (const chunk of stream) {
      unpacked.push(chunk as Buffer);
      length += (chunk as Buffer).length;
      if (length >= HEAD + LARGEST_MANIFEST) break;
    }
  } catch {
    // Only the beginning was given; what came out is enough.
  }
  const head = Buffer.concat(unpacked);
  const size = Number.parseInt(head.subarray(124, 136).toString().replaceAll("\0", "").trim() || "0", 8);
  if (!head.toString("latin1", 0, 13).startsWith("manifest.json")) return undefined;
  return readJson(head.toString("utf8", HEAD, HEAD + size), plainRecord);
}

function freeName(device: Device, wanted: string): string {
  let name = wanted;
  for (let next = 2; findApp(device, name); next++) name = `${wanted}-${next}`;
  return name;
}

/** Takes an app that comes as a file. One that isn't a package is taken by its bytes alone, as older devices do. */
export async function importPackage(device: Device, bytes: Buffer, query: URLSearchParams): Promise<Reply> {
  const sha256 = createHash("sha256").update(bytes).digest("hex");
  const manifest = await manifestOf(bytes);
  const about = manifest?.["app"];
  if (!isRecord(about) || typeof about["slug"] !== "string") {
    if (bytes.subarray(0, 2).equals(Buffer.from([0x1f, 0x8b])) || bytes.length < 1024)
      return refusal(422, "package manifest missing", { code: 20_021 });
    return ok({ id: `app-${sha256.slice(0, 8)}`, size: bytes.length, sha256 });
  }
  const package_slug = about["slug"];
  const known = findApp(device, package_slug);
  const isReplaced = known !== undefined && query.get("on_conflict") === "replace";
  const slug = isReplaced ? package_slug : freeName(device, package_slug);
  const display_name = typeof about["name"] === "string" ? about["name"] : package_slug;
  const previous_version_id = isReplaced ? known.current_version_id : "";
  if (isReplaced) known.current_version_id = sha256;
  else appsOf(device).list.unshift(newApp(device, slug, { display_name, icon_emoji: "📦", owner: "imported" }));
  return ok({
    slug,
    package_slug,
    display_name,
    renamed: slug !== package_slug,
    signed: false,
    mode: isReplaced ? "replaced" : "created",
    previous_version_id,
  });
}
