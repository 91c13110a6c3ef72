import { afterEach, beforeEach, expect, test } from "vitest";
import { toAgentFromLocal } from "./agent.ts";
import { readAgentSnapshot, writeAgentSnapshot } from "./agent-snapshot.ts";

const client = { resolveAgentAvatarUrl: (path: string) => `http://device${path}?token=secret` };
const agent = (id: string, deviceSn?: string) =>
  toAgentFromLocal({ id, name: id, avatar_url: "/a.png" }, client, deviceSn);

beforeEach(() => localStorage.clear());
afterEach(() => localStorage.clear());

test("a snapshot keeps the agents, a valid current one, and no address with a token", () => {
  expect(agent("scout").avatar).toContain("secret");
  expect(writeAgentSnapshot("a1", [agent("scout"), agent("main"), agent("onboarding")], "gone")).toBe(true);
  expect(JSON.stringify(localStorage)).not.toContain("secret");
  const { agents = [], currentAgentId } = readAgentSnapshot("A1") ?? {};
  expect([agents.map(({ id, name, deviceSn }) => [id, name, deviceSn]), currentAgentId]).toEqual([
    [
      ["scout", "scout", "a1"],
      ["main", "Tolv", "a1"],
    ],
    "main",
  ]);
  expect([writeAgentSnapshot(undefined, [], null), readAgentSnapshot("B")]).toEqual([false, undefined]);
});
