import {
  dictionary,
  isRecord,
  list,
  listOrNull,
  mapped,
  openRecord,
  optional,
  or,
  record,
  text,
  wordOf,
  type ReadBy,
  type Reader,
} from "#shared/readers.ts";
import { amount, isTrue } from "./readers.ts";

const words = or(text(), "");
const filled: Reader<string> = (value) => text()(value) || undefined;
const maybe = optional(filled);
const maybeAbove = optional((value: unknown) => amount(value) || undefined);
const uses = optional((value: unknown) =>
  Number.isInteger(value) && (value as number) >= 0 ? (value as number) : undefined,
);

/** Nothing, when no field could be read. */
const unlessEmpty = <T extends object>(reader: Reader<T>): Reader<T> =>
  mapped(reader, (value) => (Object.keys(value).length ? value : undefined));

const finding = record({ code: filled, message: words, path: maybe, line: maybeAbove, kind: maybe, bytes: maybeAbove });
/** Something that keeps an app out of the store, or should be looked at first. */
export type AppStoreFinding = ReadBy<typeof finding>;
const findings = or(list(finding, 500), []);

const details = unlessEmpty(
  record({
    limit: maybeAbove,
    window_hours: maybeAbove,
    used: uses,
    remaining: uses,
    version: maybe,
    live_version: maybe,
    field: maybe,
    missing: optional(mapped(list(filled, 100), (missing) => (missing.length ? missing : undefined))),
  }),
);
const failure = mapped(
  record({
    stage: words,
    code: words,
    http_status: maybeAbove,
    cloud_code: maybe,
    cloud_reason: maybe,
    details: optional(details),
    withdrawn: optional((value: unknown) => (value === true ? true : undefined)),
  }),
  (read) => (read.stage || read.code ? read : undefined),
);
export type AppStoreSubmitError = ReadBy<typeof failure>;

const intent = or(wordOf("new_app", "new_version"), "unknown");
const stage = mapped(
  filled,
  wordOf("checking", "packing", "creating", "confirming", "uploading", "submitting", "done", "failed"),
);
const job = record({
  id: words,
  app: words,
  // Without it the progress can't be drawn.
  stage,
  intent,
  version: words,
  asset_id: words,
  submission_id: words,
  status: words,
  uploaded_bytes: amount,
  total_bytes: amount,
  started_at: words,
  updated_at: words,
  finished_at: words,
  error: optional(failure),
});
export type AppStoreSubmitJob = ReadBy<typeof job>;
export const submittedJob: Reader<AppStoreSubmitJob> = (answer) => (isRecord(answer) ? job(answer["job"]) : undefined);

const recordFields = {
  app: words,
  asset_id: words,
  store_slug: words,
  submission_id: words,
  version: words,
  intent,
  published_version: words,
  current_release_id: words,
  status: or(
    wordOf(
      "upload_pending",
      "upload_failed",
      "reviewing",
      "published",
      "rejected",
      "taken_down_by_author",
      "taken_down_by_system",
      "cancelled",
    ),
    "unknown",
  ),
  reason: optional(openRecord({ suggested_action: optional(wordOf("resubmit", "retry", "contact_support")) })),
  submitted_at: words,
  updated_at: words,
  last_error: optional(failure),
  cover_url: maybe,
};
const submission = record(recordFields);
export type AppStoreSubmissionRecord = ReadBy<typeof submission>;

const itemFields = record({
  ...recordFields,
  live: isTrue,
  listed: isTrue,
  created_by_me: isTrue,
  job: optional(job),
});
export type AppStoreSubmissionItem = ReadBy<typeof itemFields> & { has_record: boolean };
export const submissionItem =
  (appName = ""): Reader<AppStoreSubmissionItem> =>
  (value) => {
    const read = itemFields(value);
    const app = read?.app || appName;
    return read && app ? { ...read, app, has_record: Boolean(isRecord(value) && filled(value["status"])) } : undefined;
  };

const packageFields = record({
  raw_bytes: amount,
  package_bytes: amount,
  limit_bytes: amount,
  file_count: amount,
  signed: isTrue,
});
const noPackage: ReadBy<typeof packageFields> = {
  raw_bytes: 0,
  package_bytes: 0,
  limit_bytes: 0,
  file_count: 0,
  signed: false,
};

const precheck = record({
  app: filled,
  display_name: words,
  description: words,
  source: or(wordOf("generated", "store", "imported"), "unknown"),
  created_by_me: isTrue,
  can_submit: isTrue,
  intent,
  next_version: words,
  live_version: maybe,
  cover_required: isTrue,
  cover_url: maybe,
  blockers: findings,
  warnings: findings,
  package: or(packageFields, noPackage),
  includes: or(list(openRecord({}), 1000), []),
  submission: optional(submission),
  job: optional(job),
});
/** Whether an app can go to the store, and what stands in the way. */
export type AppStoreSubmitPrecheck = ReadBy<typeof precheck>;

const TOO_LARGE = "package_too_large";
export const submitPrecheck: Reader<AppStoreSubmitPrecheck> = mapped(precheck, (read) => {
  const { package_bytes, limit_bytes } = read.package;
  const isTooLarge = limit_bytes > 0 && package_bytes > limit_bytes;
  const isSaid = read.blockers.some(({ code }) => code === TOO_LARGE);
  const blockers = isTooLarge && !isSaid ? [...read.blockers, { code: TOO_LARGE, message: "" }] : read.blockers;
  return { ...read, blockers, can_submit: read.can_submit && !blockers.length };
});

/** What a refusal says when the device didn't send the whole check with it. */
export const bareRefusal = (blockers: unknown): AppStoreSubmitPrecheck => ({
  app: "",
  display_name: "",
  description: "",
  source: "unknown",
  created_by_me: false,
  can_submit: false,
  intent: "unknown",
  next_version: "",
  cover_required: false,
  blockers: findings(blockers) ?? [],
  warnings: [],
  package: noPackage,
  includes: [],
});

/** Anything else that is no list refuses the answer. */
const listed =
  <T>(row: Reader<T>): Reader<T[]> =>
  (value) =>
    listOrNull(row, 1000)(value ?? null);

const published = mapped(dictionary(filled), (apps) =>
  Object.fromEntries(Object.entries(apps).flatMap(([id, app]) => (id.trim() ? [[id.trim(), app]] : []))),
);
export const submissionList = record({
  items: listed(submissionItem()),
  apps: listed(openRecord({ name: filled })),
  published: or(published, {}),
  source: or(wordOf("cloud", "local"), "unknown"),
});
export type AppStoreSubmissionList = ReadBy<typeof submissionList>;
