import { render } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useCreditInsufficientExposure } from "./credit-exposure.ts";

const reports = vi.fn<(scene: string) => void>();

let see: (isIntersecting: boolean) => void;
beforeEach(() => {
  reports.mockClear();
  vi.stubGlobal(
    "IntersectionObserver",
    class {
      constructor(tell: (changes: { isIntersecting: boolean }[]) => void) {
        see = (isIntersecting) => tell([{ isIntersecting }]);
      }
      observe() {}
      disconnect() {}
    },
  );
});
afterEach(() => vi.unstubAllGlobals());

function Card({ failed }: { failed: string }) {
  return <div ref={useCreditInsufficientExposure("chat", failed, reports)} />;
}

test("a card is reported once, when it was really seen", async () => {
  const { container, unmount } = render(<Card failed="a" />);
  see(false);
  expect(reports).not.toHaveBeenCalled();
  container.inert = true;
  container.setAttribute("aria-hidden", "true");
  see(true);
  expect(reports).not.toHaveBeenCalled();
  container.removeAttribute("inert");
  container.removeAttribute("aria-hidden");
  await expect.poll(() => reports).toHaveBeenCalledExactlyOnceWith("chat");

  unmount();
  render(<Card failed="a" />);
  see(true);
  expect(reports).toHaveBeenCalledOnce();
  render(<Card failed="b" />);
  see(true);
  expect(reports).toHaveBeenCalledTimes(2);
});
