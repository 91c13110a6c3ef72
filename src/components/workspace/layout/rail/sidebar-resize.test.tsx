import { act, cleanup, fireEvent, render, renderHook, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useResizableWidth } from "#src/hooks/use-resizable-width.ts";
import { useWorkspaceSidebarResize, WorkspaceSidebarResizeHandle } from "./sidebar-resize.tsx";

const KEY = "workspace_rail_width";

function Shell() {
  const { panelRef, ...resize } = useWorkspaceSidebarResize();
  return (
    <div ref={panelRef} data-testid="shell">
      <WorkspaceSidebarResizeHandle resize={resize} />
    </div>
  );
}

const drawn = () => screen.getByTestId("shell").style.getPropertyValue("--rail-width");

afterEach(() => {
  cleanup();
  localStorage.clear();
  window.innerWidth = 1024;
});

test.each([
  { name: "nothing stored", stored: null, viewport: 1280, width: "300px" },
  { name: "a stored width", stored: "412", viewport: 1280, width: "412px" },
  { name: "no number", stored: "wide", viewport: 1280, width: "300px" },
  { name: "an endless width", stored: "Infinity", viewport: 1280, width: "300px" },
  { name: "an empty text", stored: "", viewport: 1280, width: "240px" },
  { name: "more than the page beside it can spare", stored: "900", viewport: 1000, width: "440px" },
  { name: "a window too narrow for both", stored: "400", viewport: 500, width: "240px" },
])("$name", ({ stored, viewport, width }) => {
  if (stored !== null) localStorage.setItem(KEY, stored);
  window.innerWidth = viewport;
  render(<Shell />);
  expect(drawn()).toBe(width);
});

test("keys move the edge within its limits, and the width is remembered", () => {
  window.innerWidth = 1000;
  render(<Shell />);
  const handle = screen.getByRole("separator", { name: "Sidebar width" });
  const press = (key: string) => [fireEvent.keyDown(handle, { key }), drawn(), localStorage.getItem(KEY)];
  expect(["ArrowRight", "ArrowLeft", "End", "ArrowRight", "Home", "ArrowLeft", "a"].map(press)).toEqual([
    [false, "308px", "308"],
    [false, "300px", "300"],
    [false, "440px", "440"],
    [false, "440px", "440"],
    [false, "240px", "240"],
    [false, "240px", "240"],
    [true, "240px", "240"],
  ]);
});

test("a narrower window narrows the rail only for as long as that lasts", () => {
  localStorage.setItem(KEY, "500");
  const resizeTo = (width: number) => {
    window.innerWidth = width;
    fireEvent(window, new Event("resize"));
    return drawn();
  };
  window.innerWidth = 1280;
  render(<Shell />);
  expect([resizeTo(900), resizeTo(1280)]).toEqual(["340px", "500px"]);
});

test("a panel without a widest width of its own keeps to its share of the window", () => {
  window.innerWidth = 1000;
  const { result } = renderHook(() =>
    useResizableWidth({ defaultWidth: 400, minWidth: 300, maxFraction: 0.5, cssVar: "--w" }),
  );
  act(() => result.current.setWidth(900));
  expect(result.current.width).toBe(500);
});
