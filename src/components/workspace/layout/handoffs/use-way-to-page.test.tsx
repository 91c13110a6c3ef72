import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { useWayToPage } from "./use-way-to-page.ts";

test("a question doesn't follow whoever is led elsewhere from outside of the window", async () => {
  onTestFinished(cleanup);
  const { result } = renderHook(() => ({ confirm: useConfirm(), mayGo: useWayToPage() }), { wrapper: KitProvider });
  const answers = act(() => Promise.all([result.current.confirm({ title: "Delete?" }), result.current.mayGo()]));
  expect(await answers).toEqual([false, true]);
  await waitFor(() => expect(document.querySelector("[role=alertdialog][data-state=open]")).toBeNull());
});
