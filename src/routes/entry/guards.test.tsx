import { RouterProvider, createMemoryHistory } from "@tanstack/react-router";
import { cleanup, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
// Loaded on demand otherwise, while a test waits.
import "#src/components/workspace/layout/workspace-shell.tsx";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { createPageRouter } from "../router.ts";
import type { EntryServices } from "./entry-access.ts";

afterEach(() => {
  cleanup();
  window.history.replaceState(null, "", "/");
  localStorage.clear();
});

/** An account whose session can change while a decision is made. */
function account(facts: Partial<EntryServices> = {}) {
  const state = { isLoggedIn: true, epoch: 1, asked: 0 };
  const services: EntryServices = {
    isLoggedIn: () => state.isLoggedIn,
    isSessionExpired: () => false,
    session: () => String(state.epoch),
    region: () => "Global",
    postLoginRoute: () => Promise.resolve({ to: "/workspace/chat" }),
    consumeExplicitSignOut: () => false,
    windowRole: () => undefined,
    ...facts,
  };
  const { postLoginRoute } = services;
  services.postLoginRoute = () => {
    state.asked++;
    return postLoginRoute();
  };
  return { state, services };
}

const open = (address: string, services: EntryServices) =>
  createPageRouter(createMemoryHistory({ initialEntries: [address] }), services);

const signedOut = { isLoggedIn: () => false };
const toSetUp = { postLoginRoute: () => Promise.resolve({ to: "/onboarding/setup" as const }) };
const inMainWindow = { ...signedOut, windowRole: () => "main" as const };
const backToFiles = `/signin?redirectTo=${encodeURIComponent("/workspace/files?path=%2Fa")}`;

test.each<[string, string, Partial<EntryServices>, string]>([
  ["signed out, a deep link waits", "/workspace/files?path=%2Fa", signedOut, backToFiles],
  ["after signing out", "/workspace/files", { ...signedOut, consumeExplicitSignOut: () => true }, "/signin"],
  ["signed out at the start", "/", signedOut, "/onboarding/welcome"],
  ["a detached chat, signed out", "/", { ...signedOut, windowRole: () => "detached-chat" }, "/signin"],
  ["signed in, a deep link stays", "/workspace/files?path=%2Fa", {}, "/workspace/files?path=%2Fa"],
  ["signed in at the start", "/", {}, "/workspace/chat"],
  ["without a device", "/workspace/files?path=%2Fa", toSetUp, "/onboarding/setup"],
  [
    "without a device the account's settings are there",
    "/workspace/chat?settings=account",
    toSetUp,
    "/workspace/chat?settings=account",
  ],
  ["signed out while there was no device", "/onboarding/setup", signedOut, "/onboarding/welcome"],
  ["an address that leads nowhere", "/nowhere", {}, "/workspace/chat"],
  [
    "the main window signs in on the welcome page, and leads back as well",
    "/workspace/files",
    inMainWindow,
    `/onboarding/welcome?redirectTo=${encodeURIComponent("/workspace/files")}`,
  ],
  [
    "with what is known of the account",
    "/signin?region=Global&loginMode=password&identifier=a%40b.co",
    inMainWindow,
    "/onboarding/welcome?region=Global&method=email&identifier=a%40b.co&authMode=password",
  ],
  [
    "signed in, the sign-in page leads back",
    `/signin-cn?redirectTo=${encodeURIComponent("/workspace/files?path=x")}`,
    {},
    "/workspace/files?path=x",
  ],
  ["signed in, and only inside the workspace", "/signin?redirectTo=//example.com", {}, "/workspace/chat"],
  ["signed in, a forgotten password's page, too", "/forgot-password?region=CN", {}, "/workspace/chat"],
  ["signed in, the welcome page leads on", "/onboarding/welcome", {}, "/workspace/chat"],
])("%s", async (_, address, facts, arrived) => {
  const router = open(address, account(facts).services);
  render(<RouterProvider router={router} />, { wrapper: KitProvider });
  await expect.poll(() => router.state.status === "idle" && router.state.location.href).toBe(arrived);
});

test("a detached chat goes straight to its conversation, and stays with the one that follows when it is loaded again", async () => {
  const { state, services } = account({ windowRole: () => "detached-chat" });
  const opened = "/?detachedChat=1&detachedAgentId=a%201&detachedConversationId=007";
  window.history.replaceState(null, "", opened);
  const router = open("/", services);
  await router.load();
  expect([router.state.location.href, state.asked]).toEqual([
    "/workspace/chat/a%201?detachedChat=true&conversationId=007",
    0,
  ]);

  const next = "/workspace/chat/a%201?detachedChat=true&conversationId=008";
  window.history.replaceState(null, "", `${opened}#${next}`);
  const loadedAgain = createPageRouter(undefined, services);
  onTestFinished(() => loadedAgain.history.destroy());
  await loadedAgain.load();
  expect(loadedAgain.state.location.href).toBe(next);
  expect(loadedAgain.history.createHref(next)).toBe(`${opened}#${next}`);
});

test("another account during the decision: asked again, and the old address is dropped", async () => {
  const { state, services } = account({
    postLoginRoute: () => {
      if (state.asked === 1) state.epoch++;
      return Promise.resolve({ to: "/workspace/chat" });
    },
  });
  const router = open("/workspace/files?path=/a", services);
  await router.load();
  expect(router.state.location.href).toBe("/workspace/chat");
});

test("signed out during the decision: sign-in, without the old address", async () => {
  const { state, services } = account({
    postLoginRoute: () => {
      state.isLoggedIn = false;
      return Promise.reject(new SessionBoundaryError());
    },
  });
  const router = open("/workspace/files", services);
  await router.load();
  expect(router.state.location.href).toBe("/signin");
});

test("inside an admitted workspace nothing is asked anew, and signing out leads to sign-in", async () => {
  const { state, services } = account();
  const router = open("/workspace/files", services);
  render(<RouterProvider router={router} />, { wrapper: KitProvider });
  await expect.poll(() => router.state.status).toBe("idle");
  await router.navigate({ to: "/workspace/meetings" });
  expect([router.state.location.href, state.asked]).toEqual(["/workspace/meetings", 1]);
  state.isLoggedIn = false;
  await router.navigate({ to: "/workspace/files" });
  expect(router.state.location.href).toBe("/signin");
});

test("a decision that fails can be tried again", async () => {
  let isAway = true;
  const { state, services } = account({
    postLoginRoute: () => {
      if (isAway) state.epoch++;
      return Promise.resolve({ to: "/workspace/chat" });
    },
  });
  const router = open("/workspace/chat", services);
  render(<RouterProvider router={router} />, { wrapper: KitProvider });
  const retry = await screen.findByRole("button", { name: "Try again" });
  expect([screen.getByRole("status").textContent, state.asked]).toEqual(["Couldn’t load this", 2]);
  isAway = false;
  const again = vi.spyOn(router, "invalidate");
  await userEvent.click(retry);
  await again.mock.results[0]?.value;
  expect(screen.queryByRole("button", { name: "Try again" })).toBeNull();
  expect([router.state.location.href, state.asked]).toEqual(["/workspace/chat", 3]);
});

test("a chat's own window that is signed out closes, and asks nobody to sign in there", async () => {
  const close = vi.fn();
  globalThis.desktop = { window: { role: "detached-chat", closeCurrentDetachedChat: close } };
  onTestFinished(() => void (globalThis.desktop = undefined));
  const router = open("/workspace/chat/a", account({ ...signedOut, windowRole: () => "detached-chat" }).services);
  render(<RouterProvider router={router} />, { wrapper: KitProvider });
  await expect.poll(() => close.mock.calls.length).toBe(1);
  expect(screen.queryByRole("textbox")).toBeNull();
});
