import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { clearLocalServerTokens, keepToken } from "#src/services/local-server/auth/device-tokens.ts";
import {
  activateDeviceSession,
  invalidateDeviceSession,
  LocalServerError,
  updateDeviceSessionClient,
} from "#src/services/local-server/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../connection/index.ts";
import { startWorkspace, useWorkspaceStore } from "./index.ts";

afterEach(() => {
  useWorkspaceStore.getState().scrub();
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  invalidateDeviceSession("disconnect");
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("what has changed on a device while it was away shows, even if it can't tell at once", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  // Other parts of a page may ask as well, so it doesn't count how often.
  const device = { agents: ["main"], tellsFrom: 0 };
  const getAgents = async () => {
    if (Date.now() < device.tellsFrom) throw new LocalServerError(500, "");
    return device.agents.map((id) => ({ id, name: id }));
  };
  const connect = () => {
    const result = connectionTo("A", { deviceSn: "A", baseUrl: "http://127.0.0.1:1", getAgents });
    activateDeviceSession(result.client, "u");
    useConnectionStore.setState({ phase: "connected", targetSn: "A", result });
  };
  /** Moves the time on until then. */
  const shown = (ids: string[]) =>
    vi.waitFor(() => expect(useWorkspaceStore.getState().agents.map(({ id }) => id)).toEqual(ids), 60_000);
  onTestFinished(startWorkspace());
  connect();
  await shown(["main"]);
  useConnectionStore.setState({ phase: "reconnecting", result: null });
  Object.assign(device, { agents: ["main", "scout"], tellsFrom: Date.now() + 500 });
  connect();
  await shown(["main", "scout"]);
});

test("agents have their pictures also under the device's next token, and over another way to it", async () => {
  onTestFinished(() => clearLocalServerTokens());
  let token = "first";
  const connect = (way: string) => {
    const result = connectionTo("A", {
      deviceSn: "A",
      baseUrl: way,
      getAgents: async () => [{ id: "scout", name: "Scout", avatar_url: "/scout.png" }],
      resolveAgentAvatarUrl: (path: string) => `${way}${path}?token=${token}`,
    });
    if (!updateDeviceSessionClient(result.client)) activateDeviceSession(result.client, "u");
    useConnectionStore.setState({ phase: "connected", targetSn: "A", result });
  };
  const shows = (address: string) => until(() => useWorkspaceStore.getState().agents[0]?.avatar === address);
  onTestFinished(startWorkspace());
  connect("http://home");
  await shows("http://home/scout.png?token=first");
  token = "next";
  keepToken("A", token, Infinity);
  await shows("http://home/scout.png?token=next");
  connect("http://tunnel");
  await shows("http://tunnel/scout.png?token=next");
});
