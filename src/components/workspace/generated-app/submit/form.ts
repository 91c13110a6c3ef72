import { i18n, t, uiLocale } from "#src/i18n/apps.ts";
import type {
  AppStoreFinding,
  AppStoreSubmitError,
  AppStoreSubmitJob,
  AppStoreSubmitPrecheck,
} from "#src/services/local-server/domains/store-submission-records.ts";

export type AppStoreSubmitForm = { displayName: string; description: string; releaseNote: string };
/** In characters as people count them. */
export const APP_STORE_SUBMIT_LIMITS = { displayName: 40, description: 500, releaseNote: 1000 } as const;

export type FormErrors = {
  displayName?: "required" | "too_long";
  description?: "required" | "too_long";
  releaseNote?: "too_long";
  secrets?: "unconfirmed";
};

const lengthOf = (text: string) => Array.from(text).length;

export function validateAppStoreSubmitForm(
  form: AppStoreSubmitForm,
  { needsConfirmation, isConfirmed }: { needsConfirmation: boolean; isConfirmed: boolean },
): FormErrors {
  const errors: FormErrors = {};
  for (const field of ["displayName", "description", "releaseNote"] as const) {
    const length = lengthOf(form[field].trim());
    if (length > APP_STORE_SUBMIT_LIMITS[field]) errors[field] = "too_long";
    else if (length === 0 && field !== "releaseNote") errors[field] = "required";
  }
  if (needsConfirmation && !isConfirmed) errors.secrets = "unconfirmed";
  return errors;
}

export function errorText(field: keyof typeof APP_STORE_SUBMIT_LIMITS, error: "required" | "too_long"): string {
  if (error === "too_long") return t("apps:storeSubmit.form.error.tooLong", { max: APP_STORE_SUBMIT_LIMITS[field] });
  return t(
    field === "displayName"
      ? "apps:storeSubmit.form.error.nameRequired"
      : "apps:storeSubmit.form.error.descriptionRequired",
  );
}

export function appStoreSubmitRequestBody(form: AppStoreSubmitForm, intent: string): Record<string, unknown> {
  const note = form.releaseNote.trim();
  return {
    display_name: form.displayName.trim(),
    description: form.description.trim(),
    ...(note && { release_note: note }),
    // What was declared with the first release holds for those that follow.
    ...(intent !== "new_version" && { declaration: "original", origin_type: "in_house" }),
  };
}

export const APP_STORE_SUBMIT_STEPS = ["pack", "upload", "review"] as const;
type Step = (typeof APP_STORE_SUBMIT_STEPS)[number] | "done" | "failed";
const STEP_OF: Readonly<Record<string, Step>> = {
  done: "done",
  failed: "failed",
  creating: "upload",
  confirming: "upload",
  uploading: "upload",
  submitting: "review",
};

export function appStoreSubmitProgress(job: Pick<AppStoreSubmitJob, "stage" | "uploaded_bytes" | "total_bytes">): {
  step: Step;
  percent?: number;
} {
  const step = STEP_OF[job.stage] ?? "pack";
  if (job.stage !== "uploading" || job.total_bytes <= 0) return { step };
  return { step, percent: Math.min(100, Math.floor((100 * job.uploaded_bytes) / job.total_bytes)) };
}

const KINDS = [
  "daily_limit",
  "auth_failed",
  "unreachable",
  "upload_failed",
  "name_taken",
  "invalid",
  "unknown",
] as const;
export type FailureKind = (typeof KINDS)[number];
const DEVICE_FAILURES: Readonly<Record<string, FailureKind>> = {
  upload_failed: "upload_failed",
  cloud_unreachable: "unreachable",
  auth_failed: "auth_failed",
};
const CLOUD_FAILURES: Readonly<Record<string, FailureKind>> = {
  STR0010: "daily_limit",
  STR0011: "name_taken",
  STR0012: "invalid",
};

export function appStoreSubmitFailure(error: AppStoreSubmitError | undefined): FailureKind {
  if (!error) return "unknown";
  const known = DEVICE_FAILURES[error.code];
  if (known) return known;
  if (error.code !== "cloud_rejected") return "unknown";
  const { cloud_code: code, http_status: status } = error;
  const cloud = code && CLOUD_FAILURES[code.toUpperCase()];
  if (cloud) return cloud;
  if (status === 401) return "auth_failed";
  return code === undefined && status === undefined ? "unreachable" : "unknown";
}

export function appStoreSubmitUsageText(error: AppStoreSubmitError | undefined): string {
  const { used, remaining } = error?.details ?? {};
  if (appStoreSubmitFailure(error) !== "daily_limit") return "";
  if (used !== undefined && remaining !== undefined)
    return t("apps:storeSubmit.failure.dailyUsage", { used, remaining });
  if (used !== undefined) return t("apps:storeSubmit.failure.dailyUsed", { used });
  return remaining === undefined ? "" : t("apps:storeSubmit.failure.dailyRemaining", { remaining });
}

export function missingFieldsText(fields: readonly string[]): string {
  const labels: Record<string, string> = {
    description: t("apps:storeSubmit.form.descriptionLabel"),
    display_name: t("apps:storeSubmit.form.nameLabel"),
    name: t("apps:storeSubmit.form.nameLabel"),
  };
  const names = fields.map((field) => labels[field] ?? field);
  return new Intl.ListFormat(uiLocale(), { type: "conjunction" }).format(names);
}

const USER_ACTIONS = { resubmit: "resubmit", retry: "retry", contact_support: "contactSupport" } as const;
export const userActionText = (code: unknown): string =>
  typeof code === "string" && Object.hasOwn(USER_ACTIONS, code)
    ? t(`apps:storeSubmit.status.userAction.${USER_ACTIONS[code as keyof typeof USER_ACTIONS]}`)
    : "";

const camel = (code: string) => code.replaceAll(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
/** The sentence for a code; the device's own words stay in the log. */
const known = (group: "blocker" | "secretKind", code: string): string => {
  const key = `apps:storeSubmit.${group}.${camel(code)}`;
  return i18n.exists(key) ? (i18n.t as (key: string) => string)(key) : t(`apps:storeSubmit.${group}.unknown`);
};
export const blockerText = (code: string): string => known("blocker", code);
export const secretKindText = (kind: string): string => known("secretKind", kind);

const SECRETS = new Set(["suspected_secret", "suspected_secrets_more"]);
export const secretsIn = ({ warnings }: Pick<AppStoreSubmitPrecheck, "warnings">): AppStoreFinding[] =>
  warnings.filter(({ code }) => SECRETS.has(code));
/** A confirmation holds for this very list. */
export const fingerprintOf = (secrets: readonly AppStoreFinding[]): string =>
  JSON.stringify(secrets.map(({ code, path, line, kind }) => [code, path, line, kind]));
