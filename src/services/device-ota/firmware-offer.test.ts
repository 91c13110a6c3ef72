import { expect, test } from "vitest";
import {
  isAcceptedDeviceOtaUpgrade,
  isForcedOtaPayload,
  otaDescriptionLocaleKeys,
  resolveOtaReleaseNotes,
} from "./firmware-offer.ts";
import { compareOtaVersions, firmwareStatus, upgradeEnd } from "./firmware-status.ts";
import { classifyDevicePackageMutationError, OtaRequestError } from "./ota-request.ts";

test.each([
  ["zh-CN", ["zh_cn", "zh_zh", "zh", "en_us"]],
  ["zh-HK", ["zh_hk", "zh_tw", "zh_zh", "zh", "en_us", "zh_cn"]],
  ["en-US", ["en_us", "en_en", "en", "zh_cn"]],
  ["ja", ["ja", "ja_ja", "ja_jp", "en_us", "zh_cn"]],
  ["", ["en_us", "zh_cn"]],
])("the words for %s are looked for under %j", (language, keys) =>
  expect(otaDescriptionLocaleKeys(language)).toEqual(keys),
);

test("what is new is told in the user's language, as far as the makers wrote it", () => {
  const notes = JSON.stringify({ en_us: "A", zh_cn: "B" });
  const other = JSON.stringify({ ja_jp: " ", ko_kr: "C" });
  const told = [
    resolveOtaReleaseNotes(notes, "de"),
    resolveOtaReleaseNotes(notes, "zh-CN"),
    resolveOtaReleaseNotes(other, "en"),
  ];
  expect([
    ...told,
    resolveOtaReleaseNotes("plain"),
    resolveOtaReleaseNotes("[1]"),
    resolveOtaReleaseNotes(" "),
  ]).toEqual(["A", "B", "C", "plain", "[1]", ""]);
});

test.each([
  [{ status: "upgrade_started" }, true],
  [{ upgrade_started: true }, true],
  [{}, false],
  [{ upgrade_started: false }, false],
  [{ status: "queued", upgrade_started: true }, false],
  [[], false],
])("an order to install answered with %j counts as taken: %s", (answer, taken) =>
  expect(isAcceptedDeviceOtaUpgrade(answer)).toBe(taken),
);

test("versions are compared by their numbers, and a demand is one however it is said", () => {
  const order = (a: string, b: string) => Math.sign(compareOtaVersions(a, b));
  expect([order("4.10.0", "4.9.9"), order("v4.2", "4.2.0"), order("4.2.0-rc1", "4.2.0-rc2")]).toEqual([1, 0, -1]);
  const said = [
    { upgradeMethod: 2, force: false },
    { bios_state: " Mandatory " },
    { biosState: "optional" },
    undefined,
  ];
  expect(said.map(isForcedOtaPayload)).toEqual([true, true, false, false]);
});

const about = { target: "4.3.0", sawInstalling: true, askedMsAgo: 5000 };
const told = (state: string, more: object = {}) =>
  firmwareStatus({ state, busy: false, current_version: "4.2.0", ...more })!;

test.each([
  ["what was there before the device begins", told("downloaded"), { ...about, sawInstalling: false }, undefined],
  [
    "what is still there a minute later",
    told("downloaded"),
    { ...about, sawInstalling: false, askedMsAgo: 61_000 },
    "not-started",
  ],
  ["writing", told("upgrading", { busy: true }), about, undefined],
  ["starting again", told("completed", { rebooting: true }), about, undefined],
  ["the new version", told("idle", { current_version: "4.3.0" }), about, "completed"],
  ["the old version again", told("idle"), about, "rolled-back"],
  ["a rollback", told("rollback_completed"), about, "rolled-back"],
  ["a failure", told("rollback_failed"), about, "failed"],
  ["a rollback that nobody saw begin", told("rollback_completed"), { ...about, sawInstalling: false }, "rolled-back"],
  [
    "the end of the last try",
    told("upgrade_failed"),
    { ...about, sawInstalling: false, stateBefore: "upgrade_failed" },
    undefined,
  ],
  ["a component", told("idle", { component_id: "ocr" }), about, undefined],
])("an upgrade that finds %s", (_, status, expected, end) => expect(upgradeEnd(status, expected)).toBe(end));

test.each([
  [new Error("odd"), "uncertain"],
  [new OtaRequestError("lost", { mayHaveRun: true }), "uncertain"],
  [new OtaRequestError("", { status: 403, code: 40_003 }), "unauthorized"],
  [new OtaRequestError("", { status: 409 }), "busy"],
  [new OtaRequestError("", { code: 40_021 }), "storage"],
  [new OtaRequestError("", { status: 422 }), "invalid"],
  [new OtaRequestError("", { status: 500 }), "failed"],
])("%s is %s", (error, kind) => expect(classifyDevicePackageMutationError(error)).toBe(kind));
