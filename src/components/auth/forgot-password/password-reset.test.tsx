import { act, cleanup, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { resetQcapSession } from "#src/utils/qcap/index.ts";
import { cloudForTest } from "#test/support/cloud.ts";
import { usePasswordReset } from "./use-password-reset.ts";

test("what is typed and chosen while the cloud answers doesn't change whose password it is, nor where the code went", async () => {
  const { cloud, world } = await cloudForTest();
  onTestFinished(cleanup);
  onTestFinished(resetQcapSession);
  const { result } = renderHook(() => usePasswordReset(false, "demo@example.com"));
  const during = async (step: string, begin: () => Promise<void>, change: () => void) => {
    cloud.fail(`POST /api/vorn/v1/auth/forgot-password/${step}`, { hold: step });
    await act(async () => {
      const ended = begin();
      await world.holds.held(step);
      change();
      world.holds.release(step);
      await ended;
    });
  };
  await during("init", result.current.startFlow, () => result.current.setIdentifier("other@example.com"));
  const { channelId } = result.current;
  await during("send-code", result.current.sendSelectedChannel, () => result.current.setChannelId("another"));
  expect(result.current).toMatchObject({ step: "code", identifier: "demo@example.com", channelId });
});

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

test("a new password whose answer was lost is there when it is saved once more", async () => {
  const { cloud } = await cloudForTest();
  onTestFinished(cleanup);
  onTestFinished(resetQcapSession);
  const { result } = renderHook(() => usePasswordReset(false, "demo@example.com"));
  await act(() => result.current.startFlow());
  await act(() => result.current.sendSelectedChannel());
  await act(() => result.current.verifyCode(cloud.outbox.at(-1)!.code));
  act(() => {
    result.current.setPassword("another 1 of mine");
    result.current.setRepeated("another 1 of mine");
  });
  cloud.fail("POST /api/vorn/v1/auth/forgot-password/reset", "lost-answer");
  await act(() => result.current.resetPassword());
  expect(result.current).toMatchObject({ step: "password", fault: { at: "password" } });
  await act(() => result.current.resetPassword());
  expect(result.current.step).toBe("success");
});

test("whoever has to start again stands at the start, with the address still there", async () => {
  const { cloud } = await cloudForTest();
  onTestFinished(cleanup);
  onTestFinished(resetQcapSession);
  const { result } = renderHook(() => usePasswordReset(false, "demo@example.com"));
  await act(() => result.current.startFlow());
  await act(() => result.current.sendSelectedChannel());
  const wrong = cloud.outbox.at(-1)!.code === "000000" ? "111111" : "000000";
  for (let time = 1; time < 5; time++) await act(() => result.current.verifyCode(wrong));
  expect(result.current).toMatchObject({ step: "code", fault: { at: "code" } });
  await act(() => result.current.verifyCode(wrong));
  expect(result.current).toMatchObject({ step: "identifier", identifier: "demo@example.com", fault: { at: "all" } });
  await act(() => result.current.startFlow());
  expect(result.current).toMatchObject({ step: "channel", fault: undefined });
});
