import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import type { SimulatedCloud } from "#sim/cloud/start.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { payloadOf } from "../layouts/furnished.ts";
import { OfficeLayouts, officeLayouts } from "../layouts/office-layouts.ts";
import { useFurnishing } from "./use-furnishing.ts";

const nobody: never[] = [];
const team = { stationCount: 6, agentCount: 0 };
const payload = payloadOf(townDefaultLayoutV1(6), team)!;
const settled = () => waitFor(() => expect(officeLayouts.get()).toMatchObject({ isKnown: true, isWaiting: false }));
const names = () =>
  officeLayouts
    .get()
    .layouts.flatMap(({ record }) => (record.is_system ? [] : record.name))
    .toSorted();

async function begin(prepare: (cloud: SimulatedCloud) => void = () => undefined) {
  const { home } = await signedInPage();
  prepare(home.clouds.Global);
  const { result } = renderHook(() => useFurnishing(nobody));
  await settled();
  const save = (name: string) =>
    act(async () => officeLayouts.save({ id: undefined, name, payload, sourceId: "town-default-v1" }));
  await save("Lake");
  await save("Hill");
  await settled();
  const idOf = (name: string) => officeLayouts.get().layouts.find(({ record }) => record.name === name)!.record.id;
  const saved = () => home.clouds.Global.officeLayouts("demo@example.com");
  return { now: () => result.current, idOf, saved };
}

test("what is unsaved in one office waits there while one furnishes another", async () => {
  const { now, idOf } = await begin();
  act(() => now().edit());
  act(() => now().editor!.rename("Hill with a view"));
  act(() => now().editor!.clear());
  act(() => now().choose(idOf("Hill")));
  act(() => now().editor!.undo());
  expect(now().editor!.layout.objects).toEqual(now().editor!.state.draft.baseLayout.objects);
  act(() => now().choose(idOf("Lake")));
  expect(now().editor!.state.draft).toMatchObject({ dirty: false, layout: { name: "Lake" } });
  act(() => now().choose(idOf("Hill")));
  expect(now().editor!.state.draft).toMatchObject({ dirty: true, layout: { name: "Hill with a view" } });
});

test("an office is deleted to which the cloud gives its id while the user is still asked", async () => {
  const { now } = await begin();
  act(() => now().edit());
  act(() => now().add("copy"));
  const { remove } = now();
  expect([names(), officeLayouts.get().activeId]).toEqual([
    ["Hill", "Hill 2", "Lake"],
    expect.stringMatching(/^local-/),
  ]);
  await settled();
  act(remove);
  expect(names()).toEqual(["Hill", "Lake"]);
});

test("another computer chooses another office meanwhile: what is saved goes where it belongs", async () => {
  const { now, idOf } = await begin();
  act(() => now().edit());
  act(() => now().editor!.rename("Hill with a view"));
  const other = new OfficeLayouts();
  const end = other.subscribe(() => {});
  await waitFor(() => expect(other.get().isKnown).toBe(true));
  other.activate(idOf("Lake"));
  await waitFor(() => expect(other.get().isWaiting).toBe(false));
  end();
  await act(async () => {
    officeLayouts.sync();
    await new Promise((done) => setTimeout(done, 300));
  });
  await act(() => now().save());
  await settled();
  expect(names()).toEqual(["Hill with a view", "Lake"]);
  expect(officeLayouts.get().activeId).toBe(idOf("Hill with a view"));
});

test("another computer changes the office that one furnishes, and this one hears of it before one saves: both stay", async () => {
  const { now, idOf, saved } = await begin();
  act(() => now().edit());
  act(() => now().editor!.rename("Hill with a view"));
  const other = new OfficeLayouts();
  const end = other.subscribe(() => {});
  await waitFor(() => expect(other.get().isKnown).toBe(true));
  other.save({ id: idOf("Hill"), name: "Hill with a lake", payload, sourceId: "town-default-v1" });
  await waitFor(() => expect(other.get().isWaiting).toBe(false));
  end();
  act(() => officeLayouts.sync());
  await waitFor(() => expect(names()).toContain("Hill with a lake"));
  // Left for later, the work still knows from what it began.
  act(() => now().end());
  act(() => now().edit());
  await act(() => now().save());
  await settled();
  expect(names()).toEqual(["Hill with a lake", "Hill with a view 2", "Lake"]);
  expect(saved().map(({ name }) => name)).toContain("Hill with a lake");
});

test("an office that can't be shown stays as it is, whatever one furnishes meanwhile", async () => {
  const { now, idOf, saved } = await begin();
  const [first, ...rest] = payload.objects;
  const newer = { ...payload, objects: [{ ...first!, definition_id: "catalog:hologram" }, ...rest] };
  const hill = idOf("Hill");
  await act(async () => officeLayouts.save({ id: hill, name: "Hill", payload: newer, sourceId: "town-default-v1" }));
  await settled();
  expect([officeLayouts.get().activeId, now().layout.kind]).toEqual([hill, "system"]);
  act(() => now().edit());
  act(() => now().editor!.clear());
  await act(() => now().save());
  await settled();
  expect(names()).toEqual(["Hill", "Lake", "Our office"]);
  expect(saved().find(({ id }) => id === hill)!.payload).toEqual(newer);
});

test("the cloud's own offices are shown as it furnishes them, and whoever may change the first one does so for good", async () => {
  const { now, saved } = await begin((cloud) =>
    cloud.offerOffices(
      { id: "harbour", name: "Harbour", is_default: true, editable: true, payload: { ...payload } },
      { id: "loft", name: "Loft", payload: { ...payload } },
    ),
  );
  act(() => now().choose("harbour"));
  expect(now().layout).toMatchObject({ id: "harbour", kind: "system" });
  act(() => now().edit());
  expect(now().isHouse).toBe(true);
  act(() => now().editor!.clear());
  await act(() => now().save());
  await settled();
  act(() => now().choose("loft"));
  act(() => now().edit());
  expect([now().isHouse, now().editor!.layout.name]).toEqual([false, "Our office"]);
  const kept = officeLayouts.get().layouts.find(({ record }) => record.id === "harbour")!.record;
  expect([kept.name, kept.revision, kept.payload.rugs, saved().length]).toEqual(["Harbour", 2, [], 2]);
  act(() => now().editor!.clear());
  await act(() => now().save());
  act(() => now().choose("loft"));
  act(() => now().edit());
  expect(now().editor!.layout.name).toBe("Our office 2");
});

test("a wall that shuts desks off is told of as soon as it stands, and no more once it is gone", async () => {
  const { now } = await begin();
  act(() => now().edit());
  const editor = now().editor!;
  const { minX, maxX } = editor.layout.bounds;
  act(() => {
    for (let x = minX + 0.9; x < maxX; x += 1.5) {
      editor.startPlacing("partition-wall-white");
      editor.carryTo({ x, y: 0, z: -0.86 });
      editor.drop();
    }
  });
  await waitFor(() => expect(editor.state.fault?.code).toBe("unreachable"));
  act(() => editor.undo());
  expect(editor.state.fault).toBeNull();
});
