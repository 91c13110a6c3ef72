import { gzipSync } from "node:zlib";
import { expect, test } from "vitest";
import type { StoreAppInstallAttempt } from "#src/services/local-server/domains/installed-apps.ts";
import { readAppPackageSlug } from "../apps/package-import.ts";
import { normalizeCatalogItem, readCatalogPage } from "./catalogue.ts";
import { isStoreDispatchEnvelope } from "./orders.ts";
import { createWatchClock } from "./watch-clock.ts";
import { latestActiveStoreQappInstall, StoreQappInstallFailedError, watchStoreQappInstall } from "./watch.ts";

test("a page of the catalogue comes as a list or as a record, and entries without a name are no apps", () => {
  expect(readCatalogPage([1])).toEqual({ items: [1], builtin: [], total: undefined });
  expect(readCatalogPage({ items: null, total: "3" })).toEqual({ items: [], builtin: [], total: undefined });
  expect(() => readCatalogPage({})).toThrow("unexpected /agent/v1/api/store/qapps response shape");
  expect(normalizeCatalogItem({ asset_id: "a", name: "" })).toBeUndefined();
  expect(
    normalizeCatalogItem({
      asset_id: "a",
      name: "A",
      cover_url: "javascript:1",
      icon_url: "data:image/png,",
      arch: "x64",
    }),
  ).toMatchObject({ cover_url: "", icon_url: "data:image/png,", arch: "amd64", size_bytes: 0 });
});

test("a long work is looked at often, then rarely, then not any more", () => {
  let time = 0;
  const told: number[] = [];
  const patience = { limitMs: 60_000, onStillRunning: () => told.push(time) };
  const clock = createWatchClock({
    timeoutMs: 10_000,
    fastWindowMs: 4000,
    fastPollMs: 2000,
    slowPollMs: 5000,
    patience,
    now: () => time,
  });
  const delays: (number | null)[] = [];
  for (let delay = clock.nextDelay(); ; delay = clock.nextDelay()) {
    delays.push(delay);
    if (delay === null) break;
    time += delay;
  }
  expect(delays).toEqual([2000, 2000, 5000, 5000, 20_000, 20_000, 6000, null]);
  expect(told).toEqual([14_000]);
});

const attempt = (id: string, status: string, updated_at = "2026-01-01T00:00:00Z") =>
  ({
    attempt_id: id,
    asset_id: "a",
    status,
    updated_at,
    error_code: "disk_full",
    error_message: "no space",
  }) as StoreAppInstallAttempt;

test("the device is followed to the end of the attempt, over a moment without it", async () => {
  const lists = [[attempt("1", "running")], undefined, [attempt("1", "failed"), attempt("2", "running")]];
  const client = {
    listStoreQappInstalls: async () => {
      const next = lists.shift();
      if (!next) throw new Error("away");
      return next;
    },
    listInstalledStoreQapps: async () => [],
  };
  const run = watchStoreQappInstall({ client, assetId: "a", pollIntervalMs: 1 });
  await expect(run).rejects.toThrow(new StoreQappInstallFailedError("a", "disk_full", "no space"));
  expect(latestActiveStoreQappInstall([attempt("x", "running"), attempt("y", "running")], "a")?.attempt_id).toBe("x");
});

test("an order that isn't whole is none", () => {
  const [word, release] = ["x", { id: "r", version: "1", artifact_id: "a" }];
  const whole = {
    method: "store.qapp.install",
    attempt_id: word,
    job_epoch: 1,
    asset: { id: "a", kind: "qapp", display_name: "A", slug: "a" },
    release,
    artifact: { download_url: word, expires_at: word, payload_sha256: word, manifest_sha256: word },
    target: { device_sn: "S" },
    callback: { url: word, token: word },
  };
  expect(isStoreDispatchEnvelope(whole)).toBe(true);
  for (const broken of [{ callback: [] }, { target: { device_sn: 3 } }, { job_epoch: "1" }, { release: {} }])
    expect(isStoreDispatchEnvelope({ ...whole, ...broken })).toBe(false);
});

/** A package as the device writes it, with this first file. */
function packageWith(name: string, body: string, size = Buffer.byteLength(body)): Blob {
  const head = Buffer.alloc(512);
  head.write(name);
  head.write(size.toString(8).padStart(11, "0"), 124);
  return new Blob([gzipSync(Buffer.concat([head, Buffer.from(body), Buffer.alloc(2 ** 21)]))]);
}
test.each([
  ["a package", packageWith("manifest.json", '{"app":{"slug":" notes "}}'), "notes"],
  ["another first file", packageWith("readme", '{"app":{"slug":"notes"}}'), ""],
  ["a manifest beyond all measure", packageWith("manifest.json", "{}", 10 ** 9), ""],
  ["a name that is none", packageWith("manifest.json", '{"app":{"slug":7}}'), ""],
  ["no package", new Blob(["hello"]), ""],
])("the name in %s", async (_, file, slug) => {
  expect(await readAppPackageSlug(file)).toBe(slug);
});
