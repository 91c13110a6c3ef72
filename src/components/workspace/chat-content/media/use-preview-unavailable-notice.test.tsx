import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { usePreviewUnavailableNotice } from "./use-preview-unavailable-notice.tsx";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

function Thumbnail({ hint }: { hint?: string }) {
  const unavailable = usePreviewUnavailableNotice(hint);
  return <button {...unavailable?.buttonProps}>{unavailable?.notice}</button>;
}

test("a thumbnail that can't be opened says why, for three seconds or until it loses the focus", () => {
  vi.useFakeTimers();
  const { rerender } = render(<Thumbnail />);
  expect(screen.queryByRole("status")).toBeNull();
  rerender(<Thumbnail hint="Still uploading" />);
  const isVisible = () => screen.getByRole("status").dataset["visible"] === "true";
  const seen = [isVisible()];
  fireEvent.click(screen.getByRole("button"));
  seen.push(isVisible());
  act(() => void vi.advanceTimersByTime(3000));
  seen.push(isVisible());
  fireEvent.click(screen.getByRole("button"));
  fireEvent.blur(screen.getByRole("button"));
  seen.push(isVisible());
  expect(seen).toEqual([false, true, false, false]);
});
