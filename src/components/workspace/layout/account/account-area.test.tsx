import { act, cleanup, fireEvent, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import type { ApplicationMenuAction } from "#shared/bridge/menu-calls.ts";
import type { DesktopUpdateSnapshot, UpdatesSnapshot } from "#shared/desktop-update.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { useApplicationMenuStore } from "#src/stores/desktop-tray/index.ts";
import { signOutNotes } from "#src/utils/session/sign-out-notes.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { RailUser } from "../rail/rail-user.tsx";

const idle: DesktopUpdateSnapshot = {
  phase: "idle",
  channel: "",
  currentVersion: "1",
  update: null,
  progress: null,
  installOnQuit: false,
  lastCheckedAt: null,
  error: null,
};
let state = idle;
let choose: (action: ApplicationMenuAction) => void;
let tell: (snapshot: UpdatesSnapshot) => void;
const asked: string[] = [];
const become = (change: Partial<DesktopUpdateSnapshot>, renderer: UpdatesSnapshot["renderer"] = { pending: false }) => {
  state = { ...state, ...change };
  act(() => tell({ app: state, renderer }));
};

beforeEach(async () => {
  const answer = (name: string) => async () => (asked.push(name), state);
  globalThis.desktop = {
    getDesktopUpdateSnapshot: async () => ({ app: state, renderer: { pending: false } }),
    onDesktopUpdateChanged: (listener) => ((tell = listener), () => {}),
    checkForAppUpdate: answer("check"),
    downloadAppUpdate: answer("download"),
    applicationMenu: { onAction: (listener) => ((choose = listener), () => {}) },
  };
  const user = { sub: "a", name: "Robin", nickname: "", preferred_username: "", email: "" };
  useAuthStore.setState({ isLoggedIn: true, userInfo: user });
});
afterEach(() => {
  cleanup();
  state = idle;
  asked.length = 0;
  globalThis.desktop = undefined;
  useAuthStore.setState(useAuthStore.getInitialState(), true);
});

test("the application menu's commands work while the account area is there", async () => {
  const router = await renderInRouter(<RailUser expanded />);
  const isReady = [useApplicationMenuStore.getState().ready];
  fireEvent.click(screen.getByRole("button", { name: "Robin" }));
  act(() => choose("check-for-updates"));
  await screen.findByRole("dialog");
  await waitFor(() => expect(screen.queryByRole("menu")).toBeNull());
  act(() => choose("settings"));
  await waitFor(() => expect(router.latestLocation.search).toEqual({ settings: "settings" }));
  expect(screen.queryByRole("dialog")).toBeNull();
  onTestFinished(signOutNotes.add(() => "A tape is running."));
  act(() => choose("logout"));
  await screen.findByText(/^You’ll be signed out .* A tape is running\.$/);
  act(() => choose("logout"));
  act(() => choose("check-for-updates"));
  await waitFor(() => expect(screen.queryByText("Sign out?")).toBeNull());
  cleanup();
  isReady.push(useApplicationMenuStore.getState().ready);
  expect(isReady).toEqual([true, false]);
});

test.each<[Partial<DesktopUpdateSnapshot>, string, string[]]>([
  [{ phase: "unsupported" }, "Couldn’t check for updates", ["check"]],
  [{ phase: "not-available" }, "You have the latest version", ["check"]],
  [{ phase: "downloading", update: { version: "2" } }, "Version 2: 0% downloaded", []],
  [{ phase: "downloaded", update: { version: "2" } }, "Version 2 is downloaded", []],
])("who looks for updates at %o reads: %s", async (change, text, calls) => {
  await renderInRouter(<RailUser expanded />);
  become(change);
  act(() => {
    choose("check-for-updates");
    choose("check-for-updates");
  });
  await screen.findByText(text, { exact: false });
  expect(asked).toEqual(calls);
});

test("pages that are ready are offered where the application can't look for updates", async () => {
  await renderInRouter(<RailUser expanded />);
  become({ phase: "unsupported" }, { pending: true, version: "2" });
  act(() => choose("check-for-updates"));
  await screen.findByRole("button", { name: "Restart" });
  expect(screen.getByRole("status").textContent).toContain("2");
  become({ phase: "downloaded", update: { version: "3" } });
  await screen.findByText("Version 3 is downloaded", { exact: false });
});

test("an update is offered until it is being downloaded, and a failure is offered again", async () => {
  await renderInRouter(<RailUser expanded />);
  // Other buttons come when their part of the page has, and with what waits for the user.
  const offered = () =>
    screen.queryAllByRole("button", { name: /^Updat/ }).map((button) => button.getAttribute("aria-label"));
  const seen = [offered()];
  become({ phase: "error", update: { version: "1" } });
  seen.push(offered());
  become({ phase: "available", update: { version: "2" } });
  fireEvent.click(screen.getByRole("button", { name: "Update" }));
  seen.push(offered());
  become({ phase: "error", error: "offline" });
  seen.push(offered());
  expect([seen, asked]).toEqual([[[], [], ["Updating"], ["Update"]], ["download"]]);
});

test("a download that was tried again is offered once more when it can't be installed", async () => {
  globalThis.desktop!.downloadAppUpdate = () => new Promise(() => {});
  await renderInRouter(<RailUser expanded />);
  become({ phase: "error", update: { version: "2" } });
  fireEvent.click(screen.getByRole("button", { name: "Update" }));
  for (const phase of ["downloading", "downloaded", "restarting", "error"] as const) become({ phase });
  expect(screen.getByRole("button", { name: "Update" })).toHaveProperty("disabled", false);
});

test("credits that couldn't be read are asked for again where they stand", async () => {
  const router = await renderInRouter(<RailUser expanded />);
  fireEvent.click(screen.getByRole("button", { name: "Robin" }));
  fireEvent.click(await screen.findByRole("menuitem", { name: /^Credits.*Try again$/ }));
  expect([screen.queryByRole("menu") !== null, router.latestLocation.search]).toEqual([true, {}]);
});

test.each([
  ["a profile that didn't come", null, "Your account"],
  ["an account without a name", { name: "", preferred_username: "" }, "Your account"],
  ["a name of blanks", { name: "  ", preferred_username: "robin" }, "robin"],
])("the account menu is there with %s", async (_, names, shown) => {
  const user = { sub: "a", nickname: "", email: "robin@example.com" };
  useAuthStore.setState({ userInfo: names && { ...user, ...names } });
  await renderInRouter(<RailUser expanded />);
  fireEvent.click(screen.getByRole("button", { name: shown }));
  await screen.findByRole("menuitem", { name: "Sign out" });
});
