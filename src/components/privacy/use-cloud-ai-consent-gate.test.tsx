import { renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { authorizeCloudModel, revokeCloudModel } from "#src/stores/cloud-consent/index.ts";
import { toChatModel } from "#src/stores/workspace/models/chat-model.ts";
import { cloudAnswersWith } from "#test/support/cloud.ts";
import { beginWithoutAccount } from "#test/support/no-account.ts";
import { signedInCloud } from "#test/support/signed-in-cloud.ts";
import { until } from "#test/support/until.ts";
import { useConsentQuestion } from "./review-consent.ts";
import { useCloudAiConsentGate } from "./use-cloud-ai-consent-gate.ts";

const row = { id: "m1", name: "one", display_name: "", model: "one", provider: "ollama" };
const cloudModel = toChatModel({ ...row, provider: "openai" }, new Set());

beginWithoutAccount();

/** Whether a message went out at once, or what the user was asked. */
async function outcome(model = cloudModel) {
  const { result } = renderHook(() => useCloudAiConsentGate());
  const sent = result.current.reviewCloudConsent(model, false);
  const asked = until(() => useConsentQuestion.getState().asked);
  const first = await Promise.race([sent, asked]);
  if (first === true) return "sent";
  const { authorization, answer } = await asked;
  answer(false);
  return `${authorization?.authorization_status ?? "unknown"}, sent: ${await sent}`;
}

test.each([
  ["on the device", row, "sent"],
  ["of an outside provider", { ...row, provider: "openai" }, "missing, sent: false"],
  [
    "of the cloud, by way of the device",
    { ...row, base_url: "http://127.0.0.1:9000/api/v1/ai-proxy/v1" },
    "missing, sent: false",
  ],
])("without the user's word a model %s: %s", async (_where, model, expected) => {
  await signedInCloud();
  expect(await outcome(toChatModel(model, new Set()))).toBe(expected);
});

test("a yes holds until it is taken back or the agreement changes, and an answer that can't be read lets nothing out", async () => {
  const { cloud, signIn, asked } = await signedInCloud();
  await authorizeCloudModel("2026-10");
  const seen = [await outcome(), await outcome()];
  const looks = asked().filter((line) => line.includes("authorization-status")).length;
  await revokeCloudModel();
  seen.push(await outcome());
  await authorizeCloudModel("2026-10");
  cloud.renewAgreement("2027-01");
  signIn();
  seen.push(await outcome());
  cloudAnswersWith((path, data) => (path.endsWith("/authorization-status") ? { authorized: "yes" } : data));
  seen.push(await outcome());
  expect([looks, seen]).toEqual([
    0,
    ["sent", "sent", "missing, sent: false", "agreement_outdated, sent: false", "unknown, sent: false"],
  ]);
});

test("a window that was closed while it got new tokens keeps no message of the others back", async () => {
  const { cloud } = await signedInCloud();
  await authorizeCloudModel("2026-10");
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 3600_000 });
  onTestFinished(() => void vi.useRealTimers());
  cloud.fail("POST /api/vorn/v1/auth/refresh", { code: "unauthorized", reason: "INVALID_GRANT" });
  expect(await outcome()).toBe("sent");
});
