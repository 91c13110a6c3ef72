import { expect, test } from "vitest";
import { openableAppsForAgent } from "./openable-apps.ts";

test("an agent's conversations open its own apps that run or can be woken, the newest of a name", () => {
  const app = (name: string, created: string, more = {}) => ({
    name,
    display_name: name,
    owner: "agent:main",
    state: "running",
    created_at: `2026-01-${created}`,
    ...more,
  });
  const apps = [
    app("old", "01"),
    app("twice", "02", { display_name: "before" }),
    app("twice", "04"),
    app("asleep", "03", { state: "stopped", owner: " agent:main " }),
    app("broken", "05", { state: "failed" }),
    app("others", "06", { owner: "agent:main2" }),
  ];
  expect(openableAppsForAgent(apps, " main ").map(({ display_name }) => display_name)).toEqual([
    "twice",
    "asleep",
    "old",
  ]);
  expect([openableAppsForAgent(apps, " "), openableAppsForAgent(undefined, "main")]).toEqual([[], []]);
});
