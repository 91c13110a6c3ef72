import { cleanup, renderHook } from "@testing-library/react";
import { act } from "react";
import { expect, onTestFinished, test } from "vitest";
import { useScheduledTaskDetailStore } from "#src/stores/chat/scheduled-task-detail.ts";
import { useChatScheduledTaskDetail } from "./scheduled-task-detail.tsx";

test("a task shows beside the panel that opened it, until another conversation or its end", () => {
  onTestFinished(cleanup);
  const scope = (sessionId: string) => ({ accountId: "u1", deviceSn: "d1", sessionId });
  const panel = () =>
    renderHook(({ at }: { at: string }) => useChatScheduledTaskDetail(scope(at), "main"), {
      initialProps: { at: "a" },
    });
  const [one, other] = [panel(), panel()];
  const shown = () => [one, other].map(({ result }) => Boolean(result.current.detail));

  act(() => one.result.current.openTask?.("report"));
  expect(shown()).toEqual([true, false]);
  one.rerender({ at: "b" });
  expect(shown()).toEqual([false, false]);
  act(() => other.result.current.openTask?.("report"));
  one.unmount();
  expect(shown()).toEqual([false, true]);
  other.unmount();
  expect(useScheduledTaskDetailStore.getState().request).toBeNull();
});
