import { expect, test } from "vitest";
import { sortAgentsByCreatedAsc } from "#src/utils/agent-sort.ts";
import { OfficeDeskAssignmentRegistry } from "./desk-assignments.ts";
import {
  DEFAULT_OFFICE_CHARACTER_PROFILE_ID,
  OFFICE_CHARACTER_PROFILE_IDS,
  officeCharacterProfileForSelection,
} from "./domain/character-profiles.ts";
import { eventAgentId } from "./roster.ts";

test("everybody keeps their desk when somebody comes or goes", () => {
  const registry = new OfficeDeskAssignmentRegistry(
    new Map([
      ["b", 0],
      ["c", 7],
    ]),
  );
  expect([...registry.reconcile(["a", "b", "c"])]).toEqual(
    expect.arrayContaining([
      ["a", 1],
      ["b", 0],
      ["c", 7],
    ]),
  );
  expect([...registry.reconcile(["a", "c", "d"])]).toEqual(
    expect.arrayContaining([
      ["a", 1],
      ["c", 7],
      ["d", 0],
    ]),
  );
});

test("the main agent comes first, then whoever was there first, however the date is told", () => {
  const seconds = 1_700_000_000;
  const agents = [
    { id: "undated" },
    { id: "b", createdAt: seconds },
    { id: "a", createdAt: String(seconds * 1000) },
    { id: "old", createdAt: "2001-01-01T00:00:00Z" },
    { id: "main", isMain: true, createdAt: "2030-01-01" },
    { id: "damaged", createdAt: "soon" },
  ];
  expect(sortAgentsByCreatedAsc(agents).map(({ id }) => id)).toEqual(["main", "old", "a", "b", "damaged", "undated"]);
});

test("an event belongs to the agent that it names, or that its session names", () => {
  expect(
    [{ agent_id: "a", session_id: "morvane:u:b:1" }, { session_id: "morvane:u:b:1" }, { session_id: "other:u:b" }].map(
      eventAgentId,
    ),
  ).toEqual(["a", "b", undefined]);
});

test("an agent always looks the same", () => {
  expect(["main", "scout", "keeper"].map((id) => officeCharacterProfileForSelection(id))).toMatchInlineSnapshot(`
    [
      "modular-suit",
      "modular-swat",
      "modular-casual",
    ]
  `);
  expect(officeCharacterProfileForSelection("")).not.toBe("");
  // One more figure, wherever in the list, changes only those who get it.
  const more = ["modular-new", ...OFFICE_CHARACTER_PROFILE_IDS.toReversed()];
  const agents = Array.from({ length: 400 }, (_, index) => `agent-${index}`);
  const changed = agents.filter(
    (id) => officeCharacterProfileForSelection(id) !== officeCharacterProfileForSelection(id, more),
  );
  expect(new Set(changed.map((id) => officeCharacterProfileForSelection(id, more)))).toEqual(new Set(["modular-new"]));
  expect(changed.length).toBeLessThan(60);
  expect(DEFAULT_OFFICE_CHARACTER_PROFILE_ID).toBe("humanoid-model-4");
});
