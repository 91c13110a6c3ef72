import { expect, onTestFinished, test, vi } from "vitest";
import { notify } from "#src/components/ui/notify.tsx";
import { useChatStore } from "#src/stores/chat/store.ts";
import { type ConnectionPhase, useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { passSendGate } from "./send-gate.ts";

const attempt = (activeAttemptId: string, phase: ConnectionPhase, more = {}) =>
  useConnectionStore.setState({ activeAttemptId, phase, result: null, ...more });
const arrive = (activeAttemptId: string) => attempt(activeAttemptId, "connected", { result: connectionTo("MVT1") });
/** The page shows the conversation "c" of a device that is there. */
function openChat(): void {
  const [chat, workspace] = [useChatStore.getState(), useWorkspaceStore.getState()];
  onTestFinished(() => {
    useChatStore.setState(chat, true);
    useWorkspaceStore.setState(workspace, true);
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  useConnectionStore.setState({ targetSn: "MVT1" });
  arrive("1");
  useChatStore.setState({ activeConversationId: "c" });
}

test.each<[string, meanwhile: () => void, isThrough: boolean, notices: string[]]>([
  [
    "whose next attempt finds it",
    () => {
      attempt("1", "failed", { phaseDetail: "Too late" });
      attempt("2", "reconnecting");
      arrive("2");
    },
    true,
    [],
  ],
  ["that isn't theirs", () => attempt("1", "failed", { phaseDetail: "No", isDenied: true }), false, ["No"]],
  ["in whose place comes another one", () => attempt("2", "discovering", { targetSn: "MVT2" }), false, []],
])("what is sent before the device is there waits for one %s", async (_, meanwhile, isThrough, notices) => {
  const error = vi.spyOn(notify, "error").mockReturnValue("");
  onTestFinished(() => {
    error.mockRestore();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  attempt("1", "discovering", { targetSn: "MVT1" });
  const passed = passSendGate({ agentId: "main", conversationId: null, reviewCloudConsent: async () => true });
  meanwhile();
  expect((await passed)?.() ?? false).toBe(isThrough);
  expect(error.mock.calls.map(([text]) => text)).toEqual(notices);
});

test("what is sent before it is known which device the account has waits for that one", async () => {
  const before = useRelayStore.getState();
  onTestFinished(() => {
    useRelayStore.setState(before, true);
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  useRelayStore.setState({ devices: [], devicesResolved: false, devicesError: null });
  const passed = passSendGate({ agentId: "main", conversationId: null, reviewCloudConsent: async () => true });
  useRelayStore.setState({ devices: [{ device_sn: "MVT1" } as never], devicesResolved: true });
  attempt("1", "discovering", { targetSn: "MVT1" });
  arrive("1");
  expect((await passed)?.()).toBe(true);
});

test("a device that is connected anew while a message is let through lets it through again", async () => {
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  useConnectionStore.setState({ targetSn: "MVT1" });
  arrive("1");
  const reviewCloudConsent = vi.fn(async () => {
    arrive("2");
    return true;
  });
  const isCurrent = await passSendGate({ agentId: "main", conversationId: null, reviewCloudConsent });
  expect([isCurrent?.(), reviewCloudConsent.mock.calls.length]).toEqual([true, 2]);
});

test("a message whose model was asked for on a way that ended asks again on the next one, and says so if nobody answers", async () => {
  openChat();
  const loadAgentModel = vi.fn(async () => {
    if (loadAgentModel.mock.calls.length === 1) useConnectionStore.setState({ result: connectionTo("MVT1") });
    else
      useWorkspaceStore.setState({
        modelStateAvailability: "ready",
        modelSelectionAgentId: "main",
        modelSelectionSessionId: "c",
      });
  });
  useWorkspaceStore.setState({
    ensureSessionModelBeforeSend: async () => true,
    loadAgentModel: loadAgentModel as never,
  });
  const passed = passSendGate({ agentId: "main", conversationId: "c", reviewCloudConsent: async () => true });
  expect([(await passed)?.(), loadAgentModel.mock.calls.length]).toEqual([true, 2]);

  const error = vi.spyOn(notify, "error").mockReturnValue("");
  onTestFinished(() => error.mockRestore());
  useWorkspaceStore.setState({ modelStateAvailability: "unavailable" });
  loadAgentModel.mockResolvedValue(undefined);
  const refused = passSendGate({ agentId: "main", conversationId: "c", reviewCloudConsent: async () => true });
  expect([await refused, error.mock.calls.length]).toEqual([undefined, 1]);
});

test("who has left a chat before its message could go is told its name, also right after an outage", async () => {
  const [chat, connection] = [useChatStore.getState(), useConnectionStore.getState()];
  const warning = vi.spyOn(notify, "warning").mockReturnValue("");
  onTestFinished(() => {
    warning.mockRestore();
    useChatStore.setState(chat, true);
    useConnectionStore.setState(connection, true);
  });
  const listed = { main: [{ id: "c", title: "The boiler" }] } as never;
  useChatStore.setState({
    activeConversationId: "other",
    fetchSessions: async () => useChatStore.setState({ conversationsByAgent: listed }),
  });
  arrive("1");
  await passSendGate({ agentId: "main", conversationId: "c", reviewCloudConsent: async () => true });
  await expect.poll(() => warning.mock.lastCall?.[0]).toContain("The boiler");
});

test("a message is let through again when the chat's connectors were only written down for the one before", async () => {
  openChat();
  useWorkspaceStore.setState({
    ensureSessionModelBeforeSend: async () => true,
    modelStateAvailability: "ready",
    modelSelectionAgentId: "main",
    modelSelectionSessionId: "c",
  });
  const reviewCloudConsent = vi.fn(async () => {
    if (reviewCloudConsent.mock.calls.length === 1) useChatStore.getState().setConnectorOverrides("c", []);
    return true;
  });
  const isCurrent = await passSendGate({ agentId: "main", conversationId: "c", reviewCloudConsent });
  expect([isCurrent?.(), reviewCloudConsent.mock.calls.length]).toEqual([true, 2]);
});
