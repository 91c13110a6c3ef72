import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test } from "vitest";
import { lastingAction, type Notice, showNoticesWith, takeBackNotice } from "#src/utils/notices.ts";
import { tellWaiting } from "#src/utils/tell-waiting.ts";
import { letWait, useWaiting } from "#src/utils/waiting.ts";
import { RailWaiting } from "./rail-waiting.tsx";

afterEach(() => {
  cleanup();
  useWaiting.setState({ rows: [] });
});

const rows = () => screen.queryAllByRole("button").map((row) => row.textContent || row.getAttribute("aria-label"));

test("the most pressing three stand in the rail, and all of them behind the last row", async () => {
  const chosen: string[] = [];
  const kinds = { Rent: "rent", Update: "update", Disk: "trouble", Recording: "recording", Study: "device" } as const;
  for (const [id, kind] of Object.entries(kinds))
    letWait({ id, kind, says: () => id, onChoose: () => chosen.push(id) });
  const { rerender } = render(<RailWaiting expanded />);
  expect(rows()).toEqual(["Recording", "Disk", "Study", "2 more"]);
  fireEvent.click(screen.getByRole("button", { name: "2 more" }));
  fireEvent.click(await screen.findByRole("menuitem", { name: "Rent" }));
  expect(chosen).toEqual(["Rent"]);
  rerender(<RailWaiting expanded={false} />);
  expect(rows()).toEqual(["Recording", "Disk", "Study", "2 more"]);
});

test("what waits is told once, comes back from its row, and goes when it is answered, closed or no longer true", async () => {
  const told: Notice[] = [];
  const tell = (_: string, notice: Notice = {}) => void told.push(notice);
  onTestFinished(showNoticesWith({ info: tell, warning: tell, error: tell, dismiss: () => {} }));
  let answers = 0;
  const action = lastingAction(
    () => "Record again",
    () => answers++,
  );
  const begin = () =>
    act(() => tellWaiting("warning", () => "It broke off.", { id: "a", row: () => "Broke off", action }));
  // Without a rail the notice stays.
  begin();
  expect([told.pop()?.duration, useWaiting.getState().rows]).toEqual([Infinity, []]);
  render(
    <aside data-workspace-rail="">
      <RailWaiting expanded />
    </aside>,
  );
  const isGone = () => waitFor(() => expect(rows()).toEqual([]));
  for (const end of [
    () => told.at(-1)?.action?.onClick(),
    () => told.at(-1)?.onDismiss?.(),
    () => takeBackNotice("a"),
  ]) {
    begin();
    expect(told.pop()?.duration).toBeUndefined();
    fireEvent.click(screen.getByRole("button", { name: "Broke off" }));
    expect([rows(), told.length]).toEqual([["Broke off"], 1]);
    act(end);
    await isGone();
    told.length = 0;
  }
  expect(answers).toBe(1);
});
