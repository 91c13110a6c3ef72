import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { remoteAssistance, type RemoteAssistanceSession } from "#src/services/remote-assistance/index.ts";
import { useRemoteAssistanceStore } from "#src/stores/remote-assistance.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { useRemoteAssistance } from "./use-remote-assistance.ts";

afterEach(() => {
  cleanup();
  useRemoteAssistanceStore.setState({ sessions: {} });
});

async function openPage() {
  const { home, device } = await signedInPage();
  const page = renderHook(() => useRemoteAssistance(device.sn));
  const settled = () =>
    waitFor(() => expect([page.result.current.loading, page.result.current.door]).not.toContain("looking"));
  const press = async (button: "create" | "end" | "regenerate") => {
    await act(async () => page.result.current[button]());
    await waitFor(() => expect(page.result.current.loading).toBe(false));
  };
  await settled();
  return { home, device, page, press };
}

test("whatever request is lost, the door is never called closed while it is open", async () => {
  const begin = async () => {
    cleanup();
    const { home, device, page, press } = await openPage();
    const seen: string[] = [];
    const look = async () => {
      const { status } = await remoteAssistance.status(device.sn);
      seen.push(`${page.result.current.door} ${status}`);
    };
    return {
      world: home.world,
      play: async () => {
        await press("create");
        await look().catch(() => {});
        await press("end");
        await look().catch(() => {});
      },
      wrong: () => seen.find((one) => one === "closed active"),
    };
  };
  expect(await eachCut(begin)).toEqual([]);
});

test("a door that was ended to be sure is ended, though the page looks by itself as long as that is unclear", async () => {
  const answers: PromiseWithResolvers<RemoteAssistanceSession>[] = [];
  const status = vi.spyOn(remoteAssistance, "status").mockRejectedValueOnce(new Error("away"));
  const revoke = vi.spyOn(remoteAssistance, "revoke").mockResolvedValue({ status: "revoked", sudo_enabled: false });
  onTestFinished(() => void vi.restoreAllMocks());
  const { result } = renderHook(() => useRemoteAssistance("MVT1"));
  await waitFor(() => expect(result.current.door).toBe("unclear"));
  status.mockImplementation(() => {
    const answer = Promise.withResolvers<RemoteAssistanceSession>();
    answers.push(answer);
    return answer.promise;
  });
  act(() => result.current.end());
  // Whoever comes back to the page has it look at once.
  act(() => void document.dispatchEvent(new Event("visibilitychange")));
  await act(async () =>
    answers.forEach(({ resolve }) => resolve({ session_id: "s", status: "active", sudo_enabled: false })),
  );
  await waitFor(() => expect(result.current.loading).toBe(false));
  expect([result.current.door, revoke.mock.calls]).toEqual(["closed", [["MVT1", "s"]]]);
});

test("a new code takes the place of the old one, and goes at its time by the cloud's clock", async () => {
  const { home, page, press } = await openPage();
  act(() => page.result.current.setDuration("3h"));
  await press("create");
  const first = page.result.current.session?.auth_code;
  await press("regenerate");
  const { session, duration } = page.result.current;
  expect([session?.auth_code === first, page.result.current.door, duration]).toEqual([false, "open", "3h"]);

  const clock = vi.spyOn(Date, "now").mockReturnValue(Date.parse(session?.expires_at ?? "") + 1000);
  onTestFinished(() => clock.mockRestore());
  expect(page.result.current.codeOfNow()).toBeUndefined();
  expect(home.world.journal.unknown).toEqual([]);
});
