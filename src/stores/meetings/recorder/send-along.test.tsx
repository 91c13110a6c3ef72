import { expect, onTestFinished, test } from "vitest";
import { connectionTo } from "#test/support/connection-result.ts";
import { until } from "#test/support/until.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { sendAlong } from "./send-along.ts";

test("a recording for one device never leaves with the token of another one that the page works with by now", async () => {
  const { desktop } = globalThis;
  const used: string[] = [];
  const startStreamUpload = async ({ token }: { token: string }) => used.push(token);
  globalThis.desktop = { ...desktop, meetingRecording: { startStreamUpload } } as never;
  onTestFinished(() => {
    globalThis.desktop = desktop;
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  for (const sn of ["MVT2", "MVT1"]) {
    const client = {
      deviceSn: sn,
      getMeetingCapabilities: async () => ({ stream_upload: true }),
      getDeviceInfo: async () => ({}),
      getAuthToken: () => sn,
    };
    useConnectionStore.setState({ phase: "connected", result: connectionTo(sn, client) });
    onTestFinished(sendAlong(async () => ({ sessionId: "a", deviceSn: "MVT1" })));
  }
  await until(() => used.includes("MVT1"));
  expect(new Set(used)).toEqual(new Set(["MVT1"]));
});
