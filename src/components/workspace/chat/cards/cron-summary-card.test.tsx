import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { CronSummaryCard } from "./cron-summary-card.tsx";

test.each([
  ["can be opened", "7", true],
  ["names no job", " ", false],
])("the pill of a task that %s", (_, jobId, canOpen) => {
  const data = { jobId, name: "Report", schedule: "0 7 * * 1", prompt: "", timezone: null, attachments: [] };
  render(<CronSummaryCard data={data} onOpen={() => {}} />);
  const description = "This task can’t be opened here.";
  const pill = screen.getByRole("button", { name: "Report", ...(!canOpen && { description }) });
  expect([pill.title, pill.getAttribute("aria-disabled")]).toEqual(
    canOpen ? ["Report", "false"] : [`Report · ${description}`, "true"],
  );
});
