import { renderHook } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useChatStore } from "#src/stores/chat/store.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { useMadeAt } from "./use-made-at.ts";

test.each([
  ["milliseconds", 1_790_000_000_000],
  ["seconds", 1_790_000_000],
])("when a file was made can be compared, on a device that counts in %s", (_, mtime) => {
  onTestFinished(() => useChatStore.setState(useChatStore.getInitialState(), true));
  const payload = { source: "produced", items: [{ path: "/plan.txt", name: "plan.txt", size: 1, mtime }] };
  const reply = { role: "agent", chatAttachments: [{ id: "a", kind: "content.media", v: 1, payload }] };
  useChatStore.setState({ messagesByConv: { c: [reply as unknown as Message] } });
  const { result } = renderHook(() => useMadeAt("c"));
  expect([...result.current.values()]).toEqual([1_790_000_000_000]);
});
