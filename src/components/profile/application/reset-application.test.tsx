import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { signOutSteps } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { resetApplication } from "./reset-application.ts";

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
  useAuthStore.setState(useAuthStore.getInitialState(), true);
});

test("a reset goes on without the cloud, and keeps the user's choices and unfinished work on devices", async () => {
  const warned = vi.spyOn(console, "warn").mockImplementation(() => {});
  const kept = { [STORAGE_KEYS.theme]: "dark", [STORAGE_KEYS.agentImportInflight]: "{}" };
  for (const [key, text] of Object.entries({ ...kept, morvane_region: "CN", anything: "x" })) {
    localStorage.setItem(key, text);
  }
  useAuthStore.setState({ logout: () => Promise.reject(new Error("no cloud")) });
  const atReload = new Promise<object>((resolve) => {
    onTestFinished(signOutSteps.fill("reload", () => resolve(Object.fromEntries(Object.entries(localStorage)))));
  });
  const [cleared, removed] = (["clear", "removeItem"] as const).map((name) => vi.spyOn(Storage.prototype, name));
  await resetApplication();
  const left = Object.entries(await atReload).filter(([key]) => key !== STORAGE_KEYS.storageEdition);
  expect([Object.fromEntries(left), warned.mock.calls.length]).toEqual([kept, 1]);
  // Other windows look at any moment.
  expect([cleared?.mock.calls.length, removed?.mock.calls.flat().includes(STORAGE_KEYS.theme)]).toEqual([0, false]);
});
