import { act, cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import { syncDetachedChatContentInset } from "./detached-chat-inset.ts";
import { DesktopModuleHeaderTab } from "./desktop-module-header.tsx";
import { DesktopWindowControls } from "./desktop-window-controls.tsx";
import { DesktopWindowTitlebar } from "./desktop-window-titlebar.tsx";

afterEach(() => {
  cleanup();
  globalThis.desktop = undefined;
  document.documentElement.className = "";
});

const buttons = () => screen.queryAllByRole("button").map((button) => button.getAttribute("aria-label"));

test.each<[string, DesktopBridge | undefined, string | null, number]>([
  ["macOS", { platform: "darwin", window: {} }, null, 0],
  ["a browser", undefined, null, 0],
  ["Windows that draws its own", { platform: "win32", window: { usesNativeWindowControls: true } }, "", 0],
  ["a window without a frame", { platform: "win32", window: { drawsOwnControls: true } }, "Morvane Tolv", 3],
])("the title bar on %s", (_, host, text, count) => {
  globalThis.desktop = host;
  const { container } = render(<DesktopWindowTitlebar />);
  expect([container.querySelector("header")?.textContent ?? null, buttons().length]).toEqual([text, count]);
  expect(document.getElementById("desktop-rail-toggle-slot") !== null).toBe(text === "");
});

test("the maximize button follows the window, also when its first answer comes late", async () => {
  let report!: (maximized: boolean) => void;
  let answer!: (maximized: boolean) => void;
  const minimize = vi.fn();
  globalThis.desktop = {
    window: {
      drawsOwnControls: true,
      minimize,
      isMaximized: () => new Promise((resolve) => (answer = resolve)),
      onMaximizedChanged: (listener) => {
        report = listener;
        return () => {};
      },
    },
  };
  render(<DesktopWindowControls />);
  expect(buttons()).toEqual(["Minimize", "Maximize", "Close"]);
  act(() => report(true));
  await act(async () => answer(false));
  expect(buttons()).toEqual(["Minimize", "Restore", "Close"]);
  await userEvent.setup().click(screen.getByRole("button", { name: "Minimize" }));
  expect(minimize).toHaveBeenCalledOnce();
  cleanup();
  render(<DesktopWindowControls appearance="onboarding" />);
  expect(buttons()).toEqual(["Minimize", "Close"]);
});

test("a module tab says whether it is chosen in the words of its role", () => {
  render(
    <>
      <DesktopModuleHeaderTab active={false} role="tab" />
      <DesktopModuleHeaderTab active={false} />
      <DesktopModuleHeaderTab active />
    </>,
  );
  const marks = [screen.getByRole("tab"), ...screen.getAllByRole("button")].map((tab) => [
    tab.getAttribute("aria-selected"),
    tab.getAttribute("aria-current"),
  ]);
  expect(marks).toEqual([
    ["false", null],
    [null, null],
    [null, "true"],
  ]);
});

test("a detached chat publishes where its content begins for as long as it stands", () => {
  const top = () => document.documentElement.style.getPropertyValue("--detached-chat-content-top");
  const content = document.createElement("main");
  let edge = 56;
  content.getBoundingClientRect = () => new DOMRect(0, edge, 400, 600);
  const stop = syncDetachedChatContentInset(content);
  expect(top()).toBe("56px");
  edge = 40;
  window.dispatchEvent(new Event("resize"));
  expect(top()).toBe("40px");
  stop?.();
  expect([top(), syncDetachedChatContentInset(null)]).toEqual(["", undefined]);
});
