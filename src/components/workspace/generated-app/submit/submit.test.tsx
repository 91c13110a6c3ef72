import { expect, test } from "vitest";
import { submissionItem } from "#src/services/local-server/domains/store-submission-records.ts";
import {
  appStoreSubmitFailure,
  appStoreSubmitProgress,
  appStoreSubmitRequestBody,
  validateAppStoreSubmitForm,
} from "./form.ts";
import { appStoreCanWithdraw, appStoreSubmitBadge, statusMenuActions } from "./status.ts";

const item = (fields: object) => submissionItem("a")({ submission_id: "s", created_by_me: true, ...fields })!;

test.each<[string, object, string | undefined, string[], boolean]>([
  ["a job that runs", { status: "published", job: { stage: "uploading" } }, "submitting", ["progress"], false],
  ["a job that failed", { status: "reviewing", job: { stage: "failed" } }, "submit_failed", ["resubmit"], false],
  ["an upload that broke off", { status: "upload_failed" }, "submit_failed", ["resubmit"], true],
  [
    "one that the device took back itself",
    { status: "upload_failed", last_error: { code: "x", withdrawn: true } },
    "submit_failed",
    ["resubmit"],
    false,
  ],
  ["a review", { status: "reviewing" }, "reviewing", ["review_status"], false],
  ["a rejection", { status: "rejected" }, "rejected", ["rejection", "resubmit"], false],
  ["taken down by the store", { status: "taken_down_by_system" }, "taken_down", ["takedown"], false],
  ["taken down by its author", { status: "taken_down_by_author" }, "taken_down", ["new_version"], false],
  ["withdrawn and still listed", { status: "cancelled", listed: true }, "published", ["new_version"], false],
  ["withdrawn, never listed", { status: "cancelled" }, "cancelled", ["submit"], false],
  ["withdrawn, listed once", { status: "cancelled", published_version: "1" }, "cancelled", ["new_version"], false],
  ["a newer word", { status: "dancing" }, undefined, ["submit"], false],
  ["no record", {}, undefined, ["submit"], false],
])("an app on its way to the store: %s", (_, fields, badge, menu, canWithdraw) => {
  const read = item(fields);
  expect([appStoreSubmitBadge(read), statusMenuActions(read), appStoreCanWithdraw(read)]).toEqual([
    badge,
    menu,
    canWithdraw,
  ]);
});

test("what is handed in", () => {
  const form = { displayName: "🪴".repeat(40), description: " ", releaseNote: "" };
  expect(validateAppStoreSubmitForm(form, { needsConfirmation: true, isConfirmed: false })).toEqual({
    description: "required",
    secrets: "unconfirmed",
  });
  const body = { display_name: "A", description: "B" };
  const filled = { displayName: " A ", description: "B", releaseNote: " " };
  expect(appStoreSubmitRequestBody(filled, "new_version")).toEqual(body);
  expect(appStoreSubmitRequestBody(filled, "unknown")).toEqual({
    ...body,
    declaration: "original",
    origin_type: "in_house",
  });
  const job = (stage: string, uploaded_bytes = 0, total_bytes = 0) =>
    appStoreSubmitProgress({ stage: stage as "done", uploaded_bytes, total_bytes });
  expect([job("uploading", 150, 100), job("uploading", 1), job("dancing")]).toEqual([
    { step: "upload", percent: 100 },
    { step: "upload" },
    { step: "pack" },
  ]);
  const rejected = { stage: "", code: "cloud_rejected" };
  expect([
    appStoreSubmitFailure(rejected),
    appStoreSubmitFailure({ ...rejected, http_status: 401, cloud_code: "STR9" }),
    appStoreSubmitFailure({ ...rejected, cloud_code: "str0010" }),
    appStoreSubmitFailure(undefined),
  ]).toEqual(["unreachable", "auth_failed", "daily_limit", "unknown"]);
});
