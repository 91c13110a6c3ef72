import { cleanup, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { ChatConversationSkeleton } from "./conversation-skeleton.tsx";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("a wait that goes on in another place doesn't begin anew, the next one does", () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const waited = () => screen.getByRole("status").style.getPropertyValue("--waited");
  const { rerender } = render(<ChatConversationSkeleton key="first" />);
  const seen = [waited()];
  for (const place of ["second", "third"]) {
    vi.advanceTimersByTime(150);
    rerender(<ChatConversationSkeleton key={place} />);
    seen.push(waited());
  }
  rerender(<p>Loaded</p>);
  rerender(<ChatConversationSkeleton />);
  expect([...seen, waited()]).toEqual(["0ms", "150ms", "300ms", "0ms"]);
});
