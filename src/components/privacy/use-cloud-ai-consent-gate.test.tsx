import { toast } from "sonner";
import { afterEach, expect, test } from "vitest";
import { loadNotices } from "#src/components/ui/notify.tsx";
import { toChatModel } from "#src/stores/workspace/models/chat-model.ts";
import { useCloudAiConsentGate } from "./use-cloud-ai-consent-gate.ts";

afterEach(async () => {
  await loadNotices();
  toast.dismiss();
});

const row = { id: "m1", name: "one", display_name: "", model: "one", provider: "ollama" };

test.each([
  ["on the device", row, true],
  ["of an outside provider", { ...row, provider: "openai" }, false],
  ["of the cloud, by way of the device", { ...row, base_url: "http://127.0.0.1:9000/api/v1/ai-proxy/v1" }, false],
  ["that nobody knows yet", undefined, false],
])("against a real cloud, a model %s gets messages: %s", async (_where, model, may) => {
  const { reviewCloudConsent } = useCloudAiConsentGate();
  expect(await reviewCloudConsent(model && toChatModel(model, new Set()), false)).toBe(may);
});
