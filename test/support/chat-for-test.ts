import { onTestFinished } from "vitest";
import type { Scenario } from "#sim/device/scenario/steps.ts";
import { activateDeviceSession, invalidateDeviceSession } from "#src/services/local-server/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import "#src/stores/chat/all-flows.ts";
import { useChatStore } from "#src/stores/chat/store.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { forgetCorrections } from "#src/stores/workspace/list-corrections.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { connectionTo } from "./connection-result.ts";
import { clientForTest } from "./device-client.ts";

const claims = btoa(JSON.stringify({ sub: "u1" }));

/** The chats of a signed-in page that works with a simulated device. */
export async function chatForTest(scenario: Partial<Scenario> = {}) {
  localStorage.clear();
  tokenStorage.setTokens(`e30.${claims}.`, "refresh", "", 3600, { resetUserMetadata: true });
  useAuthStore.setState({ isLoggedIn: true, userInfo: { sub: "u1" } as never });
  const home = await clientForTest({ scenario: { name: "test", turns: [], ...scenario } });
  const { client, device } = home;
  activateDeviceSession(client, "u1");
  const address = `ws://${device.host}:${device.port}/ws/chat`;
  const result = { ...connectionTo(device.sn, client), wsUrl: address };
  useConnectionStore.setState({ phase: "connected", result, targetSn: device.sn, activeAttemptId: "1" });
  onTestFinished(() => {
    useChatStore.getState().scrub();
    // Another test's device may have an agent of the same name as one that was deleted here.
    forgetCorrections();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
    useAuthStore.setState(useAuthStore.getInitialState(), true);
    invalidateDeviceSession("account-reset");
    tokenStorage.clear();
    localStorage.clear();
  });
  return home;
}
