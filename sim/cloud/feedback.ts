import { randomUUID } from "node:crypto";
import { count, filledText, oneOf, optional, plainRecord, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../http/routes.ts";
import type { Cloud } from "./cloud.ts";
import { cloudApiEnvelope, Refusal } from "./envelopes.ts";
import { bearerOfAnyFamily, family, pages } from "./families.ts";

type Upload = { kind: string; type: string; size: number; name: string | undefined; bytes?: Buffer };
type Feedback = {
  /** What users have reported, each once. */
  reports: Record<string, unknown>[];
  /** By idempotency key. */
  known: Set<string>;
  uploads: Map<string, Upload>;
};
const kept = new WeakMap<Cloud, Feedback>();
export function feedbackOf(cloud: Cloud): Feedback {
  const feedback = kept.get(cloud) ?? { reports: [], known: new Set(), uploads: new Map() };
  kept.set(cloud, feedback);
  return feedback;
}

const BASE = "/v1/api/feedback";
const MB = 1024 * 1024;
const asked = record({
  kind: oneOf("image", "video"),
  content_type: filledText(128),
  size: count,
  original_name: optional(text(512)),
});

export const feedback = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("POST", `${BASE}/uploads`, asked, ({ body }, { cloud }) => {
    const id = randomUUID();
    feedbackOf(cloud).uploads.set(id, {
      kind: body.kind,
      type: body.content_type,
      size: body.size,
      name: body.original_name,
    });
    return {
      attachment_id: id,
      upload_url: `${cloud.url()}/sim/feedback/${id}`,
      method: "PUT",
      // Clouds that sign them name some twice.
      required_headers: { "Content-Type": body.content_type, "content-type": body.content_type },
      content_type: body.content_type,
      max_size: (body.kind === "image" ? 10 : 100) * MB,
    };
  }),
  route("POST", BASE, plainRecord, ({ body, headers }, { cloud }) => {
    const { reports, known, uploads } = feedbackOf(cloud);
    const key = String(headers["idempotency-key"] ?? randomUUID());
    if (typeof body["description"] !== "string" || !body["description"].trim())
      throw new Refusal("unprocessable", "SFB0001");
    const attachments = (body["attachments"] ?? []) as { attachment_id: string }[];
    if (attachments.some(({ attachment_id }) => !uploads.get(attachment_id)?.bytes))
      throw new Refusal("unprocessable", "SFB0001");
    if (!known.has(key)) reports.push(body);
    known.add(key);
    return { id: key };
  }),
]);

export const feedbackPages = pages([
  routesOf<Cloud>()("PUT", "/sim/feedback/:id", noBody, ({ params, bytes, headers }, cloud) => {
    const upload = feedbackOf(cloud).uploads.get(params.id);
    if (!upload || headers["content-type"] !== upload.type) return { status: 403 };
    if (bytes.length !== upload.size) return { status: 400 };
    upload.bytes = bytes;
    return { status: 200 };
  }),
]);
