import { expect, onTestFinished, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { useConnectionStore } from "../connection/index.ts";
import { startCrashConsentSync, updateImprovementConsent, useImprovementConsentStore } from "./index.ts";

test("an answer that is given while a better way to the device opens is taken", async () => {
  await connectedPage();
  onTestFinished(startCrashConsentSync(false));
  await expect.poll(() => useImprovementConsentStore.getState().ready).toBe(true);
  const result = useConnectionStore.getState().result!;
  const answered = updateImprovementConsent(result.client, true);
  const client = Object.create(result.client) as typeof result.client;
  useConnectionStore.setState({ result: { ...result, client } });
  await answered;
  expect(useImprovementConsentStore.getState()).toMatchObject({ enabled: true, writing: false, writeFailed: false });
});
