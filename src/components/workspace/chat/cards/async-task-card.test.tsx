import { act, render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { AsyncTaskCard } from "./async-task-card.tsx";

test.each([
  ["running", 1],
  ["cancelled", 0],
])("what a task was at has its lamp only while it runs: %s", (status, lamps) => {
  const stages = [{ label: "Write the PDF", status: "in-progress" as const }];
  const { container } = render(<AsyncTaskCard data={{ title: "Album", status, stages }} />);
  expect(container.querySelectorAll(".bg-lamp")).toHaveLength(lamps);
});

test("the clock of a task that goes on after a rest leaves out the rest", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const card = (status: string) => <AsyncTaskCard data={{ title: "Album", status, stages: [], elapsedMs: 5000 }} />;
  const { container, rerender } = render(card("running"));
  const pass = (ms: number) => act(() => void vi.advanceTimersByTime(ms));
  pass(2000);
  rerender(card("paused"));
  pass(600_000);
  rerender(card("running"));
  pass(1000);
  expect(container.textContent).toBe("AlbumRunning for 8s");
});
