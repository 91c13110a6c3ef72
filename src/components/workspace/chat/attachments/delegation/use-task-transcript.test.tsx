import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { useTaskTranscript } from "./use-task-transcript.ts";

test("what was read of a helper's log stays, and is read on, when the device is reached another way", async () => {
  const asked: string[] = [];
  const reach = (way: string, log: (offset: number) => Promise<object>) => {
    const getDelegationTaskLog = (_agent: string, _batch: string, _task: number, offset: number) => {
      asked.push(`${way} ${offset}`);
      return log(offset);
    };
    const result = connectionTo("SN1", { baseUrl: way, getDelegationTaskLog });
    return act(async () => useConnectionStore.setState({ phase: "connected", result }));
  };
  onTestFinished(() => useConnectionStore.setState(useConnectionStore.getInitialState(), true));
  const begin = { content: "assistant: I look it up.\n", next_offset: 25, eof: true };
  await reach("lan", () => Promise.resolve(begin));
  const place = { agentId: "main", sessionId: "s", taskIndex: 0, delegationId: "d", taskStatus: "running" };
  const { result, unmount } = renderHook(() => useTaskTranscript(place));
  await expect.poll(() => result.current.state).toBe("reading");
  const { transcript } = result.current;

  await reach("tunnel", () => Promise.reject(new Error("It isn't open yet")));
  await expect.poll(() => result.current.state).toBe("away");
  expect(result.current.transcript).toBe(transcript);
  expect(asked.at(-1)).toBe("tunnel 25");
  unmount();
});
