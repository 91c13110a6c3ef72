import { expect, test } from "vitest";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { cleanupRequestFromInput, cleanupResponseSucceeded, RESERVATION_PATH } from "./cleanup-request.ts";

const chat = { kind: "im", conversation_id: "c", agent_id: "a", holder_token: "h" };
const start = "/api/v1/channel/a%2Fb/onboarding/start";
const longest = `Bearer ${"x".repeat(4089)}`;

test.each<[string, string, string, object | undefined, string | undefined, object | undefined]>([
  ["a reservation", "POST", RESERVATION_PATH, chat, longest, { kind: "reserve", channel: "im", holderToken: "h" }],
  ["a token that is too long", "POST", RESERVATION_PATH, chat, `${longest}x`, undefined],
  ["no token", "POST", RESERVATION_PATH, chat, undefined, undefined],
  ["another sign-in", "POST", RESERVATION_PATH, chat, "Basic x", undefined],
  ["a reservation without its holder", "POST", RESERVATION_PATH, { ...chat, holder_token: 1 }, longest, undefined],
  ["a release without an id", "DELETE", RESERVATION_PATH, chat, longest, undefined],
  ["a set-up without a body", "POST", start, undefined, longest, { kind: "start", channel: "a/b" }],
  ["a set-up with a list", "POST", start, [], longest, undefined],
  ["a poll without its set-up", "POST", start.replace("start", "poll"), {}, longest, undefined],
  ["a channel that can't be read", "POST", start.replace("%2F", "%"), {}, longest, undefined],
  ["a longer path", "POST", `${start}/x`, {}, longest, undefined],
])("%s", (_, method, path, body, token, expected) => {
  const headers: Record<string, string> = token ? { authorization: token } : {};
  const read = cleanupRequestFromInput({ method, path, headers, ...(body && { body: JSON.stringify(body) }) });
  if (expected) expect(read).toMatchObject({ ...expected, token });
  else expect(read).toBeUndefined();
});

test.each([
  [204, "", true],
  [200, "{}", true],
  [200, '{"code":200}', true],
  [200, '{"code":0}', false],
  [200, "[]", false],
  [200, "<html>", false],
  [404, "", false],
])("the answer %d %s means that it is done: %s", (status, body, succeeded) => {
  const result: LocalHttpResult = { ok: true, status, headers: {}, body, elapsedMs: 1 };
  expect(cleanupResponseSucceeded(result)).toBe(succeeded);
});
