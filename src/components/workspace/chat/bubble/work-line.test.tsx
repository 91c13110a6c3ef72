import { act, cleanup, render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { DynamicWorkingLabel } from "./work-line.tsx";

test("each number of dots stays as long as the others, also when the clock has been running", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  onTestFinished(cleanup);
  render(<DynamicWorkingLabel label="Earlier" />);
  act(() => void vi.advanceTimersByTime(200));
  const { container } = render(<DynamicWorkingLabel label="Working" />);
  const dots = Array.from({ length: 28 }, () => {
    const shown = container.querySelector("[data-chat-working-dots]")?.textContent.length;
    act(() => void vi.advanceTimersByTime(50));
    return shown;
  });
  expect(dots.join("")).toBe(`${"1".repeat(9)}${"2".repeat(9)}${"3".repeat(9)}1`);
});
