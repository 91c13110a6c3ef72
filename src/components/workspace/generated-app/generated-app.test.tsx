import { beforeEach, expect, test } from "vitest";
import { useKeptApps } from "#src/stores/device-apps/index.ts";
import { keepGeneratedAppPreview, loadGeneratedAppPreview, removeGeneratedAppPreview } from "./app-preview.ts";
import { safeReturnTo, wayBackTo } from "./return-to.ts";
import { wakePhaseOf } from "./use-wake-gate.ts";

beforeEach(() => localStorage.clear());

test.each([
  ["running", false, "mount"],
  ["running", true, "mount"],
  ["parked", false, "waking"],
  ["parked", true, "updating"],
  ["crashed", true, "crashed"],
  ["broken", false, "broken"],
  ["stopped", false, "stopped"],
  ["stopped", true, "updating"],
  ["generating", false, "pending"],
  ["something new", false, "mount"],
])("an app that is %s (maintenance: %s) shows as %s", (effective_state, maintenance, phase) => {
  expect(wakePhaseOf({ effective_state, maintenance })).toBe(phase);
});

test("200 apps opened one after the other leave a few loaded and a few pictures", () => {
  const { look } = useKeptApps.getState();
  const picture = `data:image/jpeg;base64,${"A".repeat(130_000)}`;
  for (let at = 0; at < 200; at++) {
    look({ name: `app-${at}`, deviceSn: "A", returnTo: undefined });
    keepGeneratedAppPreview("A", `app-${at}`, "v1", picture);
    // The one that is looked at again and again stays, and in its place.
    look({ name: "app-0", deviceSn: "A", returnTo: undefined });
  }
  const names = useKeptApps.getState().apps.map(({ name }) => name);
  expect(names).toEqual(["app-0", "app-195", "app-196", "app-197", "app-198", "app-199"]);
  expect([loadGeneratedAppPreview("A", "app-188", "v1"), loadGeneratedAppPreview("A", "app-187", "v1")]).toEqual([
    picture,
    undefined,
  ]);
  expect(loadGeneratedAppPreview("A", "app-199", "v2")).toBeUndefined();
  removeGeneratedAppPreview("A", "app-199");
  expect(loadGeneratedAppPreview("A", "app-199", "v1")).toBeUndefined();
  useKeptApps.getState().keepOnly("B");
  expect(useKeptApps.getState()).toMatchObject({ apps: [], looked: [] });
});

test.each([
  ["/workspace/chat/main?conversationId=1", true],
  ["/workspace", true],
  ["/workspace/apps", true],
  ["/workspace/apps/notes", false],
  ["/workspaces", false],
  ["https://example.com/workspace", false],
  [7, false],
])("the back button of an app leads to %s: %s", (from, may) => {
  expect(safeReturnTo(from) === from).toBe(may);
});

test("the way back is no longer after a day of changes between chats and apps than after two", () => {
  const to = (path: string, from: string) => `${path}?${new URLSearchParams({ from: wayBackTo(from) }).toString()}`;
  let address = "/workspace/chat/main?conversationId=a";
  const lengths = Array.from({ length: 40 }, (_, at) => {
    address = to(at % 2 ? "/workspace/photos" : "/workspace/chat/main", address);
    return address.length;
  });
  expect(lengths.at(-1)).toBe(lengths[5]);
  const back = new URL(address, "http://page").searchParams.get("from") ?? "";
  expect(new URL(back, "http://page").searchParams.get("from")).toBe("/workspace/photos");
});
