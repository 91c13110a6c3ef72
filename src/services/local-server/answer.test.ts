import { expect, test } from "vitest";
import { dataOf } from "./answer.ts";

const answer = (status: number, body: unknown, headers: Record<string, string> = {}) =>
  ({ ok: true, status, headers, body: typeof body === "string" ? body : JSON.stringify(body) }) as const;

test.each([
  ["an envelope", answer(200, { code: 200, msg: "", data: [1] }), [1]],
  ["an envelope without data", answer(200, { code: 200 }), undefined],
  ["a number as text", answer(200, { code: "200", data: 1 }), 1],
  ["something new", answer(201, { code: 200, data: 1 }), 1],
  ["an accepted status", answer(202, { code: 200, data: 1 }), 1],
  ["nothing more to say", answer(204, ""), undefined],
  ["a record of an older device", answer(200, { status: "ok" }), { status: "ok" }],
])("%s holds data", (_, given, data) => {
  expect(dataOf(given, [202])).toEqual(data);
});

const refused = {
  code: 95_001,
  msg: "not found",
  data: { reason: "gone" },
  error: { type: "unsupported", code: "always_not_allowed" },
  failure: { last_error_class: "permission", last_error_retry: "no_retry", other: 1 },
};
const cloudAuth = { "x-morvane-cloud-auth-error": "scope_insufficient" };
test.each([
  [
    "a refusal of the device",
    answer(404, refused, { "retry-after": "5" }),
    {
      name: "LocalServerError",
      message: "not found",
      code: 95_001,
      data: { reason: "gone" },
      httpStatus: 404,
      errorType: "unsupported",
      errorCode: "always_not_allowed",
      failure: { lastErrorClass: "permission", lastErrorRetry: "no_retry" },
      retryAfter: "5",
    },
  ],
  [
    "a refusal with a status of success",
    answer(200, { code: 91_011, error: "x" }),
    { name: "LocalServerError", message: "code=91011", code: 91_011, httpStatus: 200, failure: undefined },
  ],
  [
    "a refusal of the gateway",
    answer(503, { error: { code: "DRAINING", message: "bye" } }),
    { name: "LocalServerError", code: "DRAINING", httpStatus: 503 },
  ],
  [
    "a failure status around a success",
    answer(500, { code: 200, data: 1 }, { "retry-after": "5" }),
    { name: "LocalHttpError", httpStatus: 500, retryAfter: "5" },
  ],
  ["a page of an older device", answer(404, "404 page not found"), { name: "LocalHttpError", message: "HTTP 404" }],
  [
    "an unusable cloud token",
    answer(401, { code: 10_039 }, cloudAuth),
    { name: "CloudForwardAuthError", cloudAuthReason: "scope_insufficient", httpStatus: 401, code: 10_039 },
  ],
  [
    "another chat contract",
    answer(409, { code: "contract_version_mismatch", server_contract_version: 1.5 }),
    { name: "ContractVersionMismatchError", serverContractVersion: 0 },
  ],
  [
    "a refusal in another form",
    answer(200, { error: { message: "not today" }, request_id: "1" }),
    { name: "LocalServerError", code: "refused", httpStatus: 200 },
  ],
  ["a no without a reason", answer(200, { success: false }), { name: "LocalServerError", code: "refused" }],
  [
    "a refusal in an unknown form",
    answer(200, { code: "busy", data: [1] }),
    { name: "LocalTransportError", transportCode: "invalid_response" },
  ],
  [
    "something unreadable",
    answer(200, "<html>"),
    { name: "LocalTransportError", transportCode: "invalid_response", requestMayHaveReachedServer: true },
  ],
  [
    "a failed exchange",
    {
      ok: false,
      error: "",
      errorCode: "timeout",
      errorStage: "connect",
      requestMayHaveReachedServer: false,
      elapsedMs: 7,
    },
    {
      name: "LocalTransportError",
      message: "network failed",
      transportCode: "timeout",
      stage: "connect",
      requestMayHaveReachedServer: false,
      elapsedMs: 7,
    },
  ],
] as const)("%s is an error that says so", (_, given, error) => {
  expect(() => dataOf(given)).toThrow(expect.objectContaining(error));
});
