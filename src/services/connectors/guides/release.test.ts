import { expect, test } from "vitest";
import { guideRelease } from "#sim/cloud/connectors/guide-release.ts";
import { guideNoticeForStatus, parseConnectorGuideRelease } from "./release.ts";

const raw = guideRelease("Global");
const release = parseConnectorGuideRelease(raw) ?? expect.fail();
const { region, version, bundle_sha256, reader_version, software_protocol } = release;
const ready = { supported: true, state: "ready", region, version, bundle_sha256, reader_version, software_protocol };
const applied = { agent_id: "main", apply_state: "ready", applied_version: version, applied_sha256: bundle_sha256 };

test.each([
  ["too many services", { providers: Array.from({ length: 513 }, () => raw.providers[0]) }],
  ["a service that can't be read", { providers: [...raw.providers, { provider_id: "B A D" }] }],
  ["nothing in its bundle", { bundle_bytes: 0 }],
  ["another digest", { bundle_sha256: bundle_sha256.toUpperCase() }],
])("a release with %s isn't used", (_, wrong) =>
  expect(parseConnectorGuideRelease({ ...raw, ...wrong })).toBeUndefined(),
);

test.each<[what: string, status: object | undefined, notice: string | undefined]>([
  ["knows it", { ...ready, ...applied }, undefined],
  ["says nothing", undefined, undefined],
  ["is elsewhere", { ...ready, region: "cn", version: "1" }, undefined],
  ["reads an older form", { ...ready, reader_version: reader_version - 1 }, "upgrade_required"],
  ["is at it", { ...ready, ...applied, apply_state: "pending" }, "preparing"],
  ["has an older one", { ...ready, ...applied, applied_version: "2026.1" }, "using_local"],
  ["has fetched an older one", { ...ready, version: "2026.1" }, "using_local"],
])("a device that %s", (_, status, notice) =>
  expect(guideNoticeForStatus(release, status as Parameters<typeof guideNoticeForStatus>[1])).toBe(notice),
);
