import { act, cleanup, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import { cloudForTest } from "#test/support/cloud.ts";
import { usePasswordReset } from "./use-password-reset.ts";

test("a code can go to an address of a kind that this version doesn't know, once the user has chosen it", async () => {
  const { cloud } = await cloudForTest();
  onTestFinished(cleanup);
  onTestFinished(resetQcapSession);
  const { netFetch } = globalThis.desktop ?? {};
  globalThis.desktop = {
    ...globalThis.desktop,
    netFetch: async (request) => {
      const answer = await netFetch!(request);
      return { ...answer, body: answer.body.replace('"type":"email"', '"type":"messenger"') };
    },
  };
  const { result } = renderHook(() => usePasswordReset(false, "demo@example.com"));
  await act(() => result.current.startFlow());
  const { channels, channelId } = result.current;
  expect([channelId, channels.map(({ type }) => type)]).toEqual(["", ["messenger"]]);
  await act(async () => result.current.setChannelId(channels[0]?.id ?? ""));
  await act(() => result.current.sendSelectedChannel());
  expect([result.current.step, cloud.outbox.length]).toEqual(["code", 1]);
});
