import { expect, test } from "vitest";
import { normalizeHeaders, validateRequest } from "./device-request.ts";

const MEGABYTE = 1024 * 1024;
const basic = { sn: " mvt1 ", requestId: "0b6a2f1e-5c1d-4e7a-9a57-3f1f8f1c2d3e", path: "/api/v1/things?x=1" };
const firmware = { service: "firmware", path: "/morvane/ota/v2/status?full=1" };

test("a request gets its missing values, and nothing that isn't its own", () => {
  expect(validateRequest({ ...basic, method: "put", headers: { Accept: "x" }, evil: 1 })).toEqual({
    ...basic,
    sn: "mvt1",
    method: "PUT",
    headers: { accept: "x" },
    timeoutMs: 10_000,
    maxBytes: 4 * MEGABYTE,
  });
});

test.each<[string, object, string?]>([
  ["the longest time", { timeoutMs: 1_800_000 }],
  ["more than the longest time", { timeoutMs: 1_800_001 }, "parameters"],
  ["no time", { timeoutMs: 0 }, "parameters"],
  ["the most bytes", { maxBytes: 64 * MEGABYTE }],
  ["more than the most bytes", { maxBytes: 64 * MEGABYTE + 1 }, "parameters"],
  ["a cut body", { responseType: "base64", truncate: true, maxBytes: 1 }],
  ["a cut body without a length", { responseType: "base64", truncate: true }, "parameters"],
  ["a cut text", { truncate: true, maxBytes: 1 }, "parameters"],
  ["two bodies", { body: "", bodyBase64: "" }, "parameters"],
  ["a body that only counts as too long in bytes", { body: "ü".repeat(8 * MEGABYTE + 1) }, "parameters"],
  ["another method", { method: "TRACE" }, "parameters"],
  ["no serial number", { sn: " " }, "Invalid device request"],
  ["another id", { requestId: "1" }, "Invalid device request"],
  ["a path of another host", { path: "//elsewhere" }, "Invalid device request"],
  ["a path from nowhere", { path: "things" }, "Invalid device request"],
  ["a path with a line break", { path: "/a\r\nHost: x" }, "Invalid device request"],
  ["the longest path", { path: `/${"a".repeat(8191)}` }],
  ["more than the longest path", { path: `/${"a".repeat(8192)}` }, "Invalid device request"],
  ["firmware", firmware],
  ["another service", { service: "other" }, "firmware"],
  ["firmware with a dot segment", { ...firmware, path: "/morvane/ota/v1/../x" }, "firmware"],
  ["firmware with a coded dot segment", { ...firmware, path: "/morvane/ota/v1/%2e%2e/x" }, "firmware"],
  ["firmware of another version", { ...firmware, path: "/morvane/ota/v3/status" }, "firmware"],
])("%s", (_, given, refusal) => {
  const read = () => validateRequest({ ...basic, ...given });
  if (refusal) expect(read).toThrow(refusal);
  else expect(read()).toMatchObject(given);
});

test.each<[unknown, unknown]>([
  [undefined, {}],
  [
    { "X-Trace": "ä", Accept: "" },
    { "x-trace": "ä", accept: "" },
  ],
  [["accept"], null],
  [null, null],
  [{ "Content-Type": "a", "content-type": "a" }, null],
  [{ "X-Forwarded-For": "1.1.1.1" }, null],
  [{ "Sec-Fetch-Mode": "cors" }, null],
  [{ "Content-Length": "1" }, null],
  [{ "a b": "x" }, null],
  [{ a: "x\ny" }, null],
  [{ a: 1 }, null],
  [{ a: "x".repeat(16 * 1024) }, null],
  [Object.fromEntries(Array.from({ length: 65 }, (_, at) => [`h${at}`, ""])), null],
])("headers %j", (given, read) => {
  expect(normalizeHeaders(given)).toEqual(read);
});
