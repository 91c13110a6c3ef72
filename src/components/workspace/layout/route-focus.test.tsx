import { act, cleanup, screen } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { renderInRouter } from "#test/support/in-router.tsx";
import { RouteFocusHandoff } from "./route-focus.ts";

afterEach(cleanup);

test.each([
  { name: "lost", from: null, arrives: "Files" },
  { name: "on the way to the page before", from: "Chat", arrives: "Files" },
  { name: "already in the new page", from: "Name", arrives: "Name" },
  { name: "in the page before, which goes a little later", from: "Name", goes: "away", arrives: "Files" },
  { name: "in the page before, which is kept out of sight", from: "Name", goes: "behind", arrives: "Files" },
  { name: "only the search changed", from: null, to: "/workspace/chat?conversationId=c", arrives: undefined },
  { name: "a dialog has it", from: null, dialog: "open", arrives: undefined },
  { name: "a closed drawer is no dialog", from: null, dialog: "closed", arrives: "Files" },
  { name: "the device is away", from: null, away: true, arrives: "Try again" },
])("focus after a change of page: $name", async ({ from, goes, to = "/workspace/files", dialog, away, arrives }) => {
  const router = await renderInRouter(
    <>
      <RouteFocusHandoff />
      <nav>
        <button aria-label="Chat" />
        <button aria-label="Files" aria-current="page" />
      </nav>
      <main>
        <input aria-label="Name" />
      </main>
      {away && <button aria-label="Try again" data-device-reconnect-action="" />}
      {dialog && (
        <div role="dialog" data-state={dialog} style={{ visibility: dialog === "open" ? "visible" : "hidden" }} />
      )}
    </>,
  );
  if (from) screen.getByLabelText(from).focus();
  await act(() => router.navigate({ to }));
  const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
  await frame();
  await frame();
  const before = screen.getByLabelText("Name");
  if (goes === "away") before.remove();
  if (goes === "behind") before.setAttribute("inert", "");
  await frame();
  expect(document.activeElement?.getAttribute("aria-label") ?? undefined).toBe(arrives);
});
