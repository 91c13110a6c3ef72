import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { retryRun } from "#src/services/schedules/task-changes.ts";
import { useConnectionStore, useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { connectedPage } from "#test/support/connected-page.ts";
import { until } from "#test/support/until.ts";
import { useCronRuns } from "./use-cron-runs.ts";

const ALL: [] = [];

/** A device whose task has run so often. */
async function deviceWithRuns(count: number) {
  const { device } = await connectedPage();
  const tell = (at: number) =>
    device.schedules.runs.push({
      run_id: `run-${at}`,
      agent_id: "main",
      job_id: "water",
      job_name: "Water",
      finished_at: Date.now() + at * 1000,
      output_file: `${at}.md`,
      content: "",
      status: "success",
      summary: "",
      attachment_count: 0,
      deliver_targets: [],
      delivery: [],
    });
  for (let at = 0; at < count; at++) tell(at);
  return { device, tell };
}

test("older runs that were loaded stay when the connection is renewed, and new ones come to them", async () => {
  const { tell } = await deviceWithRuns(60);
  const { result, unmount } = renderHook(() => useCronRuns(useStandingLocalServerClient(), ALL));
  const shown = () => result.current.history?.visibleCount ?? 0;
  await until(() => shown() === 20);
  act(() => result.current.loadMore());
  await until(() => shown() === 40);
  tell(60);
  await act(async () => useConnectionStore.getState().reconnect());
  const counts = [shown()];
  await until(() => counts.push(shown()) && result.current.history?.runs.some(({ run_id }) => run_id === "run-60"));
  expect(Math.min(...counts)).toBe(40);
  unmount();
});

test("the row of an older run hears of its retry, which is never made twice", async () => {
  const { device } = await deviceWithRuns(90);
  const retried = (id: string) =>
    Object.assign(
      device.schedules.runs.find(({ run_id }) => run_id === id)!,
      {
        retry: { state: "done", requested_at: "" },
      },
    );
  const { result, unmount } = renderHook(() => useCronRuns(useStandingLocalServerClient(), ALL));
  await until(() => result.current.history?.visibleCount === 20);
  act(() => result.current.loadMore());
  await until(() => result.current.history?.visibleCount === 40);
  const row = () => result.current.history?.runs.find(({ run_id }) => run_id === "run-60");
  act(() => result.current.keepRetry(row()!, { state: "running" }));
  expect(row()?.retry).toEqual({ state: "running" });
  retried("run-60");
  await act(async () => result.current.refresh());
  expect(row()?.retry?.state).toBe("done");
  unmount();

  retried("run-3");
  // The device knows no such task, and would refuse to run it.
  const { client } = useConnectionStore.getState().result!;
  expect(await retryRun(client, "main", "water", "3.md")).toMatchObject({ runStatus: "retried_already" });
});
