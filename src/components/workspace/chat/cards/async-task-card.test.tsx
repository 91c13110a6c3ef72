import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { AsyncTaskCard } from "./async-task-card.tsx";

test.each([
  ["running", 1],
  ["cancelled", 0],
])("what a task was at turns only while it runs: %s", (status, turning) => {
  const stages = [{ label: "Write the PDF", status: "in-progress" as const }];
  const { container } = render(<AsyncTaskCard data={{ title: "Album", status, stages }} />);
  expect(container.querySelectorAll(".motion-turn")).toHaveLength(turning);
});
