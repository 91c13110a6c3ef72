import { toBase64 } from "#shared/base64.ts";

/** A form as the host can carry it. */
export type EncodedForm = { body: string; contentType: string };

const LONGEST_FILE = 16 * 1024 * 1024;
/** What the host takes, once it is base64. */
const LONGEST_BODY = 18 * 1024 * 1024;
const tooLarge = "desktop bridge binary upload is too large; update Morvane desktop to import this file";

/** For a form that has only texts. */
export function encodeMultipartText(form: FormData): EncodedForm {
  const boundary = newBoundary();
  const parts = [...form].map(([name, value]) => {
    if (typeof value !== "string")
      throw new Error("desktop localFetch multipart bridge only supports text FormData fields");
    return textPart(boundary, name, value);
  });
  return { body: `${parts.join("")}--${boundary}--\r\n`, contentType: contentTypeOf(boundary) };
}

/** For a form with files; the body is base64. */
export async function encodeMultipartBinary(form: FormData): Promise<EncodedForm> {
  const boundary = newBoundary();
  const parts: (string | ArrayBuffer)[] = [];
  for (const [name, value] of form) {
    if (typeof value === "string") {
      parts.push(textPart(boundary, name, value));
      continue;
    }
    if (!Number.isInteger(value.size) || value.size < 0 || value.size > LONGEST_FILE) throw new Error(tooLarge);
    const head = [
      `--${boundary}`,
      `Content-Disposition: form-data; name="${quotable(name)}"; filename="${quotable(value.name || "blob")}"`,
      `Content-Type: ${value.type || "application/octet-stream"}`,
    ];
    parts.push(`${head.join("\r\n")}\r\n\r\n`, await blobToArrayBuffer(value), "\r\n");
  }
  parts.push(`--${boundary}--\r\n`);
  const body = new Uint8Array(await new Blob(parts).arrayBuffer());
  if (body.length > LONGEST_BODY) throw new Error(tooLarge);
  return { body: toBase64(body), contentType: contentTypeOf(boundary) };
}

export function blobToArrayBuffer(file: Blob): Promise<ArrayBuffer> {
  const failed = () => new Error("Failed to read multipart blob");
  if ("arrayBuffer" in file) {
    return file.arrayBuffer().catch((error: unknown) => {
      throw Object.assign(failed(), { cause: error });
    });
  }
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener("load", () => resolve(reader.result as ArrayBuffer));
    reader.addEventListener("error", () => reject(failed()));
    reader.readAsArrayBuffer(file);
  });
}

const textPart = (boundary: string, name: string, value: string) =>
  `--${boundary}\r\nContent-Disposition: form-data; name="${quotable(name)}"\r\n\r\n${value}\r\n`;

/** As browsers write names between the quotes of a form's header. */
const quotable = (name: string) => name.replaceAll("\r", "%0D").replaceAll("\n", "%0A").replaceAll('"', "%22");

const newBoundary = () => `----morvane-web-${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`;
const contentTypeOf = (boundary: string) => `multipart/form-data; boundary=${boundary}`;
