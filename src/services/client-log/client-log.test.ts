import { expect, test } from "vitest";
import { createClientLogEntry, sanitizeClientLogData } from "./entries.ts";
import { emptyBucket, readLog, snapshotOf, storedLog, withEntries } from "./record.ts";

const NOW = Date.UTC(2027, 0, 4);
const entry = (at: number, data = {}) =>
  createClientLogEntry("info", "http", "request.completed", { duration_ms: at, ...data }, NOW + at)!;
const about = { client_id: "client-1", platform: "web", app_version: "1", device_sn: "SN" };

test("whatever a device answers, only figures and plain words are logged", () => {
  const secrets = {
    request_id: "Dear Anna, the key is under the mat",
    trace_id: "192.168.1.20",
    error_code: "nas.example.com",
    method: "GET",
    status_code: "200",
    duration_ms: Number.NaN,
    success: true,
    address: "MVT0797823001",
  };
  expect(sanitizeClientLogData(secrets)).toEqual({ method: "GET", success: true });
  for (const word of ["sk-abc", "Bearer", "eyJhbGciOi", "a/b", "me@home", "aa.bb.cc", "fe80::1"])
    expect(sanitizeClientLogData({ request_id: word })).toBeUndefined();
  expect(createClientLogEntry("info", "x".repeat(65), "e")).toBeUndefined();
});

test("the 201st entry drops the first, an old one goes, and all that is gone is counted", () => {
  const many = Array.from({ length: 201 }, (_, at) => entry(at));
  const log = withEntries(readLog(null, "me", NOW), "SN", many, NOW);
  const stored = readLog(storedLog(log), "me", NOW + 259_200_000 + 2);
  expect([log.devices["SN"]?.dropped_count, log.devices["SN"]?.entries[0]?.data]).toEqual([1, { duration_ms: 1 }]);
  expect([stored.devices["SN"]?.dropped_count, stored.devices["SN"]?.entries.length]).toEqual([2, 199]);
  expect(readLog(storedLog(log), "somebody else", NOW).devices).toEqual({});
});

test("of a log that is too long the oldest entries stay behind", () => {
  const long = {
    request_id: "r".repeat(128),
    trace_id: "t".repeat(128),
    error_code: "e".repeat(128),
    method: "m".repeat(128),
  };
  const entries = Array.from({ length: 200 }, (_, at) => entry(at, long));
  const snapshot = snapshotOf({ ...emptyBucket(NOW), dropped_count: 3, entries }, about, NOW);
  const bytes = new TextEncoder().encode(JSON.stringify(snapshot)).length;
  const left = snapshot.entries.length;
  expect([bytes <= 131_072, bytes > 130_000, snapshot.dropped_count]).toEqual([true, true, 3 + 200 - left]);
  expect(snapshot.entries.at(-1)).toEqual(entries.at(-1));
});
