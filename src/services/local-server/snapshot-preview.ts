import { toBase64 } from "#shared/base64.ts";
import { isRecord } from "#shared/readers.ts";
import { readBoundedBytes, ResponseTooLarge } from "#src/utils/http/local-http/bounded-response.ts";
import { refusalIn } from "./answer.ts";
import { LocalServerError } from "./errors.ts";

/** A file as it was in a snapshot, small enough to be shown at once. */
export type SnapshotPreview = {
  kind: "pdf" | "image";
  mime: string;
  sizeBytes: number;
  filename: string;
  /** Base64; of an image a whole "data:" address. */
  data: string;
  truncated: false;
};

export class SnapshotPreviewTooLargeError extends Error {
  override readonly name = "SnapshotPreviewTooLargeError";
  readonly maxBytes: number;

  constructor(maxBytes: number) {
    super(`the preview is larger than ${maxBytes} bytes`);
    this.maxBytes = maxBytes;
  }
}

/** Reads the device's answer to a preview: a picture, a PDF, or data that the device made of the file. */
export async function parsePreviewResponse(path: string, response: Response, maxBytes: number): Promise<unknown> {
  if (response.status === 413) throw new SnapshotPreviewTooLargeError(maxBytes);
  const { bytes } = await readBoundedBytes(response, maxBytes).catch((error: unknown) => {
    throw error instanceof ResponseTooLarge ? new SnapshotPreviewTooLargeError(maxBytes) : error;
  });
  const mime = (response.headers.get("content-type") ?? "").split(";")[0]?.trim().toLowerCase() ?? "";
  if (mime === "application/json" || mime.endsWith("+json")) return dataIn(JSON.parse(new TextDecoder().decode(bytes)));
  const file = { sizeBytes: bytes.length, filename: path.split("/").pop() ?? "", truncated: false } as const;
  const data = toBase64(bytes);
  if (mime === "application/pdf" || path.toLowerCase().endsWith(".pdf"))
    return { kind: "pdf", mime: "application/pdf", data, ...file } satisfies SnapshotPreview;
  if (mime.startsWith("image/"))
    return { kind: "image", mime, data: `data:${mime};base64,${data}`, ...file } satisfies SnapshotPreview;
  throw new Error(`Unsupported snapshot preview content-type: ${mime || "<empty>"}`);
}

function dataIn(json: unknown): unknown {
  if (!isRecord(json) || !("code" in json)) return json;
  const { code, msg } = json as { code: unknown; msg?: unknown };
  if (code !== 200)
    throw refusalIn(json) ?? new LocalServerError(0, (typeof msg === "string" && msg) || `code=${String(code)}`);
  if (json["data"] === undefined || json["data"] === null) throw new Error("snapshot preview response missing data");
  return json["data"];
}
