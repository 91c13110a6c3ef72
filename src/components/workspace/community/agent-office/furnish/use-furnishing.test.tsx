import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { payloadOf } from "../layouts/furnished.ts";
import { OfficeLayouts, officeLayouts } from "../layouts/office-layouts.ts";
import { useFurnishing } from "./use-furnishing.ts";

const nobody: never[] = [];
const team = { stationCount: 6, agentCount: 0 };
const payload = payloadOf(townDefaultLayoutV1(6), team);
const settled = () =>
  waitFor(() => expect(officeLayouts.get()).toMatchObject({ isKnown: true, isWaiting: false }), { timeout: 5000 });
const names = () =>
  officeLayouts
    .get()
    .layouts.map(({ record }) => record.name)
    .toSorted();

async function begin() {
  await signedInPage();
  const { result } = renderHook(() => useFurnishing(nobody));
  await settled();
  const save = (name: string) =>
    act(async () => officeLayouts.save({ id: undefined, name, payload, sourceId: "town-default-v1" }));
  await save("Lake");
  await save("Hill");
  await settled();
  const idOf = (name: string) => officeLayouts.get().layouts.find(({ record }) => record.name === name)!.record.id;
  return { now: () => result.current, idOf };
}

test("what is unsaved in one office waits there while one furnishes another", async () => {
  const { now, idOf } = await begin();
  act(() => now().edit());
  act(() => now().editor!.rename("Hill with a view"));
  act(() => now().choose(idOf("Lake")));
  expect(now().editor!.state.draft).toMatchObject({ dirty: false, layout: { name: "Lake" } });
  act(() => now().choose(idOf("Hill")));
  expect(now().editor!.state.draft).toMatchObject({ dirty: true, layout: { name: "Hill with a view" } });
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
