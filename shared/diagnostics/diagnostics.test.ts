import { expect, test } from "vitest";
import {
  createHttpOperationalFailure,
  createOperationalFailureEmitter,
  createOperationalFailureEvent,
  safeOperationalDetails,
} from "./operational-failure.ts";
import { framesOf, pageReport, thrownBy } from "./page-report.ts";
import { plainWords } from "./plain-words.ts";

test.each([
  [`Unexpected token 'D', "Dear Anna,"... is not valid JSON`, "Unexpected token … is not valid JSON"],
  ["Cannot read properties of undefined (reading 'Anna')", "Cannot read properties of undefined reading …"],
  ["ENOENT: no such file or directory, open '/home/anna/letter.pdf'", "ENOENT no such file or directory open …"],
  ["Minified React error #185; visit https://react.dev/errors/185", "Minified React error #185 …"],
  ["connect ECONNREFUSED 192.168.1.7:80", "connect ECONNREFUSED …"],
  ["Anna's file", "… file"],
  ["“open”", "…"],
  ["", ""],
])("of %s only the words of every computer are told", (message, told) => {
  expect(plainWords(message)).toBe(told);
  expect(plainWords(told)).toBe(told);
});

test("a failure is told in fixed words, and of its details only what can't be anybody's", () => {
  const details = {
    status: 0,
    mode: null,
    isOn: true,
    on: true,
    share: NaN,
    list: [1],
    update_version: "1.2.3-beta.1",
    user_name: "anna",
    where: "/home/anna",
    who: "anna@example.org",
    phone_number: "1",
    called: "4915112345678",
    key: "eyJhbGciOiJIUzI1NiJ9",
  };
  expect(safeOperationalDetails(details)).toEqual({ status: 0, mode: null, on: true, update_version: "1.2.3-beta.1" });
  const event = createOperationalFailureEvent({
    operation: "renderer_ota",
    stage: "verify",
    reason: "Dear Anna",
    details,
  });
  expect(event.message).toBe("Operational failure: renderer_ota.unknown");
  expect(event.fingerprint).toEqual(["operational", "renderer_ota", "verify", "unknown", "0"]);
});

test("the same failure is told once in a while, and never fails whoever has it", () => {
  let now = 0;
  const told: string[] = [];
  const emit = createOperationalFailureEmitter(
    ({ tags }) => {
      told.push(tags["failure.reason"]);
      throw new Error("away");
    },
    { rateLimitMs: 10, maxEntries: 2, now: () => now },
  );
  const fail = (...reasons: string[]) => {
    for (const reason of reasons) emit({ operation: "a", stage: "b", reason });
  };
  fail("a", "a", "b");
  now = 10;
  fail("a", "c", "a");
  // The earliest one was forgotten to make room for the third.
  expect(told).toEqual(["a", "b", "a", "c", "a"]);
});

test("of a request only its kind is told", () => {
  const told = (method: string | undefined, path: string, durationMs: number) =>
    createHttpOperationalFailure({ method, reason: "timed_out", path, durationMs }).details;
  expect(told("post", "/agent/v1/api/connectors/anna?x=1", -5)).toEqual({
    method: "POST",
    status: null,
    api_namespace: "connectors",
    duration_bucket: "below_100_ms",
  });
  expect(told("BREW", "/anna", 60_000)).toMatchObject({
    method: "OTHER",
    api_namespace: "other",
    duration_bucket: "longer",
  });
  expect(told(undefined, "/", 0)).toMatchObject({ method: "GET" });
});

test("only calls of the application itself are told, whatever a message or another script looks like", () => {
  const own = (address: string) => (address.startsWith("app:/") ? address.slice(5) : undefined);
  const stack = [
    "    at Foo.bar [as Anna] (app:/assets/a.js:1:2)",
    "    at async new Baz (app:/assets/b.js:3:4)",
    "    at app:/assets/c.js:5:6",
    "    at Dear Anna (app:/assets/d.js:7:8)",
    "    at anna (https://anna.example/letter.js:1:1)",
  ];
  expect(framesOf(stack.join("\n"), own)).toEqual([
    { function: "Foo.bar", file: "assets/a.js", line: 1, column: 2 },
    { function: "Baz", file: "assets/b.js", line: 3, column: 4 },
    { file: "assets/c.js", line: 5, column: 6 },
    { file: "assets/d.js", line: 7, column: 8 },
  ]);
  const error = new TypeError("x\n    at anna (app:/letter.js:1:1)", { cause: { anna: 1 } });
  const [first, second] = thrownBy(error, own);
  expect([first?.type, first?.frames, second]).toEqual(["TypeError", [], { type: "NoError", message: "", frames: [] }]);
});

test("whatever a page sends, only a report gets through", () => {
  const report = {
    id: "0".repeat(32),
    at: 1,
    errors: [{ type: "Error", message: "Dear Anna", frames: [{ file: "/home/anna" }] }],
  };
  expect(pageReport({ ...report, note: "Dear Anna", deviceSn: "anna" })).toEqual({
    id: report.id,
    at: 1,
    errors: [{ type: "Error", message: "…", frames: [] }],
    components: [],
  });
  expect(pageReport({ ...report, id: "Dear Anna" })).toBeUndefined();
  const failure = {
    operation: "anna",
    stage: "connect",
    reason: "anna",
    details: { anna: 1, method: "anna", status: 5 },
  };
  const connection = { phase: "anna" };
  expect(pageReport({ ...report, failure, connection })).toMatchObject({
    failure: { operation: "unknown", stage: "connect", reason: "unknown", details: { status: 5 } },
  });
  expect(JSON.stringify(pageReport({ ...report, failure, connection }))).not.toContain("anna");
});
