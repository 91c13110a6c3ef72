import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { until } from "#test/support/until.ts";
import { FilesHub } from "./files-hub.tsx";

test.each([
  ["the user's files", "", "Nothing in here yet"],
  ["disks", "?view=disks", "No disk is plugged in."],
])("a device that can't say which folders it has doesn't look as if it had no %s", async (_, search, nothing) => {
  const { home } = await connectedPage();
  let isBroken = true;
  home.world.refuses = ({ path }) =>
    isBroken && path === "/api/v1/file/spaces" ? { status: 500, json: { code: 500 } } : undefined;
  await renderInRouter(<FilesHub />, `/workspace/files${search}`);
  const again = await screen.findByRole("button", { name: "Try again" });
  expect(screen.queryByText(nothing)).toBeNull();
  isBroken = false;
  await userEvent.click(again);
  await until(() => !screen.queryByRole("button", { name: "Try again" }));
});
