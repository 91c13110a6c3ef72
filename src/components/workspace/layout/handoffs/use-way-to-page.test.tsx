import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useQuestionsOfDevice } from "./use-questions-of-device.ts";
import { useWayToPage } from "./use-way-to-page.ts";

test("a question doesn't follow whoever is led elsewhere from outside of the window", async () => {
  onTestFinished(cleanup);
  const { result } = renderHook(() => ({ confirm: useConfirm(), mayGo: useWayToPage() }), { wrapper: KitProvider });
  const answers = act(() => Promise.all([result.current.confirm({ title: "Delete?" }), result.current.mayGo()]));
  expect(await answers).toEqual([false, true]);
  await waitFor(() => expect(document.querySelector("[role=alertdialog][data-state=open]")).toBeNull());
});

test("a question about a device's things ends when the page goes on to another device, and not while it is away", async () => {
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState({ targetSn: null });
  });
  useConnectionStore.setState({ targetSn: "MT-1" });
  const useBoth = () => {
    useQuestionsOfDevice();
    return useConfirm();
  };
  const { result } = renderHook(useBoth, { wrapper: KitProvider });
  const seen: unknown[] = [];
  const answer = result.current({ title: "Delete?" }).then((yes) => seen.push(yes));
  for (const targetSn of [null, "MT-1"]) act(() => useConnectionStore.setState({ targetSn }));
  seen.push("still asked");
  act(() => useConnectionStore.setState({ targetSn: "MT-2" }));
  await answer;
  expect(seen).toEqual(["still asked", false]);
});
