import { expect, onTestFinished, test, vi } from "vitest";
import { createLocalServerClient } from "#src/services/local-server/index.ts";
import { desktopRouteResult } from "#src/utils/connection/index.ts";
import { openChat, replyIn } from "#test/support/open-chat.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { chatFlows } from "../flows.ts";
import { useChatStore } from "../store.ts";

test("an answer goes on over the next way when its own has fallen silent, and isn't disturbed by a better one", async () => {
  const { device, world, frames } = await openChat({
    turns: [
      {
        steps: [
          { say: "High tide is at 14:10. " },
          { hold: "silent" },
          { say: "Low tide " },
          { hold: "back" },
          { say: "is later." },
        ],
      },
    ],
  });
  const resumes = () => frames("chat.resume").map(({ route }) => route);
  /** As the host tells it. */
  const reachedBy = (kind: "lan" | "p2p") => {
    const baseUrl = kind === "lan" ? `http://${device.host}:${device.port}` : `http://127.0.0.1:${device.tunnel.api}`;
    const result = desktopRouteResult(device.sn, { kind, baseUrl, transferBaseUrl: baseUrl });
    useConnectionStore.setState({ result: { ...result, client: createLocalServerClient(baseUrl, device.sn) } });
  };
  reachedBy("lan");
  await useChatStore.getState().sendMessage("Tides?", "main");
  await world.holds.held("silent");
  device.drop({ how: "half-open" });
  reachedBy("p2p");
  await until(() => resumes().at(-1) === "tunnel");
  world.holds.release("silent");
  await world.holds.held("back");
  const before = resumes().length;
  reachedBy("lan");
  world.holds.release("back");
  await until(() => replyIn()?.agentStatus === "done");
  const said = replyIn()?.activities?.map((row) => (row.kind === "text" ? row.text : ""));
  expect([said?.join(""), resumes().length]).toEqual(["High tide is at 14:10. Low tide is later.", before]);
  await until(() => resumes().at(-1) === "lan");
});

test("a message that is written after the computer slept doesn't wait for a socket that has died meanwhile", async () => {
  const { device, sent } = await openChat({ turns: [{ steps: [{ say: "Good morning." }] }] });
  device.drop({ how: "half-open" });
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 10 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const begun = performance.now();
  await useChatStore.getState().sendMessage("Morning!", "main");
  await until(() => replyIn()?.agentStatus === "done");
  expect(performance.now() - begun).toBeLessThan(20_000);
  expect(sent("content")).toEqual(["Morning!"]);
});

test("a conversation doesn't follow to another device", async () => {
  await openChat({});
  const client = chatFlows.getChatClient();
  const baseUrl = "http://127.0.0.1:1";
  const other = desktopRouteResult("OTHER", { kind: "lan", baseUrl, transferBaseUrl: baseUrl });
  useConnectionStore.setState({ result: other });
  expect(client.isConnected()).toBe(true);
});
