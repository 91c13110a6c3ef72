import { appPackageUploadTimeoutMs } from "#shared/app-package.ts";
import { isBareRefusal } from "#shared/bare-refusal.ts";
import { isRecord, numeric, plainRecord, readJson } from "#shared/readers.ts";
import { type LocalServerClient, LocalServerError } from "#src/services/local-server/index.ts";

const LARGEST_ANSWER = 1024 ** 2;

const HEAD = 512;
const MAX_MANIFEST_BYTES = 131_072;
// Above the manifest's limit: a stream that is cut off gives its last bytes late.
const PACKAGE_PEEK_BYTES = 262_144;
const PACKAGE_MANIFEST_ENTRY = "manifest.json";

export async function readAtLeast(stream: ReadableStream<Uint8Array>, want: number): Promise<Uint8Array> {
  const reader = stream.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  try {
    while (length < want) {
      const { done, value } = await reader.read();
      if (done) break;
      chunks.push(value);
      length += value.length;
    }
  } finally {
    reader.cancel().catch(() => {});
  }
  const all = new Uint8Array(length);
  let at = 0;
  for (const chunk of chunks) {
    all.set(chunk, at);
    at += chunk.length;
  }
  return all;
}

/**
 * The name of the app in a package, from its first bytes alone: who has one of that name is asked before a long upload.
 * It proves nothing; the device looks for itself. Empty when it can't be read.
 */
export async function readAppPackageSlug(file: Blob): Promise<string> {
  if (!("DecompressionStream" in globalThis)) return "";
  try {
    const unpacked = file.slice(0, PACKAGE_PEEK_BYTES).stream().pipeThrough(new DecompressionStream("gzip"));
    const bytes = await readAtLeast(unpacked, HEAD + MAX_MANIFEST_BYTES);
    if (bytes.length < HEAD) return "";
    const text = new TextDecoder();
    const name = text.decode(bytes.subarray(0, 100)).split("\0", 1)[0];
    const octal = text.decode(bytes.subarray(124, 136)).replaceAll("\0", " ").trim() || "0";
    const size = /^[0-7]+$/.test(octal) ? Number.parseInt(octal, 8) : 0;
    const isWhole = size > 0 && size <= MAX_MANIFEST_BYTES && bytes.length >= HEAD + size;
    if (name !== PACKAGE_MANIFEST_ENTRY || !isWhole) return "";
    const app = readJson(text.decode(bytes.subarray(HEAD, HEAD + size)), plainRecord)?.["app"];
    return isRecord(app) && typeof app["slug"] === "string" ? app["slug"].trim() : "";
  } catch {
    return "";
  }
}

export type AppPackageImportResult = {
  slug: string;
  packageSlug: string;
  displayName: string;
  renamed: boolean;
  signed: boolean;
  signerKeyId: string;
  mode: "created" | "replaced";
  previousVersionId: string;
};

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");
function resultOf(data: Record<string, unknown>): AppPackageImportResult {
  const slug = trimmed(data["slug"]);
  return {
    slug,
    packageSlug: trimmed(data["package_slug"]) || slug,
    displayName: trimmed(data["display_name"]),
    renamed: data["renamed"] === true,
    signed: data["signed"] === true,
    signerKeyId: trimmed(data["signer_key_id"]),
    mode: data["mode"] === "replaced" ? "replaced" : "created",
    previousVersionId: trimmed(data["previous_version_id"]),
  };
}

type ImportOptions = { agentId?: string; onConflict?: "replace" | undefined; signal?: AbortSignal };

/** Brings an app from a file to the device. Without an answer nobody knows what became of it. */
export async function importAppPackage(
  client: LocalServerClient,
  file: Blob,
  { agentId = "", onConflict, signal }: ImportOptions = {},
): Promise<AppPackageImportResult> {
  if (file.size === 0) throw new Error("empty package");
  const query = new URLSearchParams({
    ...(agentId.trim() && { agent_id: agentId.trim() }),
    ...(onConflict === "replace" && { on_conflict: "replace" }),
  }).toString();
  const response = await client.request(`/api/v1/apps/admin/import${query && `?${query}`}`, {
    method: "POST",
    headers: { "Content-Type": "application/octet-stream" },
    body: file,
    raw: true,
    timeoutMs: appPackageUploadTimeoutMs(file.size),
    maxBytes: LARGEST_ANSWER,
    signal,
  });
  // A refusal has an HTTP status of its own, and says in its envelope why.
  const answer = readJson(await response.text(), plainRecord);
  const code = numeric(answer?.["code"]);
  if (answer && code !== undefined && code !== 200) {
    const message = trimmed(answer["msg"]) || `import code=${code}`;
    throw new LocalServerError(code, message, answer["data"], response.status);
  }
  if (!response.ok) throw new Error(`import HTTP ${response.status}`);
  if (!answer || isBareRefusal(answer)) throw new Error("the device hasn't said what became of the package");
  return resultOf(isRecord(answer?.["data"]) ? answer["data"] : {});
}
