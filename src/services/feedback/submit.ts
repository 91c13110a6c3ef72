import { isRecord } from "#shared/readers.ts";
import { isApiError, request } from "../account/index.ts";

const SUBMIT_PATH = "/v1/api/feedback";
const SUBMIT_MS = 20_000;

export type Report = {
  description: string;
  /** Then neither name nor contact go along. */
  anonymous: boolean;
  contact?: string;
  userName?: string;
  device: object;
  source?: string;
  attachmentIds: readonly string[];
};

export function buildSubmitBody(report: Report): Record<string, unknown> {
  const { description, anonymous, contact, userName, device, source, attachmentIds } = report;
  return {
    description: description.trim(),
    contact_anonymous: anonymous,
    device,
    ...(!anonymous && contact !== undefined && { contact: contact.trim() }),
    ...(!anonymous && userName?.trim() && { user_name: userName.trim() }),
    ...(source && { source }),
    ...(attachmentIds.length > 0 && { attachments: attachmentIds.map((attachment_id) => ({ attachment_id })) }),
  };
}

/** With the same key the cloud takes a repeated report for the first one. */
export async function submitFeedback(report: Report, idempotencyKey: string, signal: AbortSignal): Promise<void> {
  await request(SUBMIT_PATH, {
    method: "POST",
    body: buildSubmitBody(report),
    headers: { "Idempotency-Key": idempotencyKey },
    signal,
    timeoutMs: SUBMIT_MS,
  });
}

export type SubmitFailure = "auth" | "network" | "rate_limited" | "unavailable" | "validation" | "server" | "unknown";

const BY_CODE: Readonly<Record<string, SubmitFailure>> = { SFB0001: "validation", SFB0002: "rate_limited" };

export function classifySubmitError(error: unknown): SubmitFailure {
  if (error instanceof Error && error.message === "SESSION_EXPIRED") return "auth";
  if (!isApiError(error)) return "network";
  const { status } = error;
  if (status === 429) return "rate_limited";
  if (status === 401 || status === 403) return "auth";
  if (status === 404) return "unavailable";
  if (status === 400 || status === 422) return "validation";
  if (status >= 500) return "server";
  return BY_CODE[String(error.code)] ?? "unknown";
}

const GENERIC = new Set(["Request failed", "Failed to fetch"]);

/** For support: what the cloud itself has said. */
export function getSubmitErrorDetail(error: unknown): string {
  const { status, data } = isApiError(error) ? error : {};
  const nested = isRecord(data?.data) ? data.data : {};
  const words = [
    data?.["message"],
    data?.["error_description"],
    data?.["error"],
    nested["error_description"],
    nested["error"],
    error instanceof Error && error.message,
  ];
  const said = words.find((word): word is string => typeof word === "string" && word.trim() !== "");
  const code = data?.["code"];
  return [status && `HTTP ${status}`, typeof code === "string" && code, said && !GENERIC.has(said) && said]
    .filter(Boolean)
    .join(" · ");
}
