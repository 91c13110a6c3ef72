import { cleanup, render } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { clearAllAuthState, persistVornAuthBundle } from "#src/services/account/index.ts";
import { storage, STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { until } from "#test/support/until.ts";
import type { TownLayoutCloudPayload } from "../application/layout-wire.ts";
import { officeCloud } from "./cloud.ts";
import { OfficeLayouts } from "./office-layouts.ts";
import { workKey } from "./shelf.ts";
import { UnsentOffices } from "./unsent-offices.ts";

const PATH = "/agent/v1/api/office/layouts";
const payload = (x: number): TownLayoutCloudPayload => ({
  schema_version: 1,
  objects: [{ id: "sofa", definition_id: "catalog:sofa-three-seat", position: { x, y: 0, z: 0 }, rotation_y: 0 }],
  rugs: [],
  lights: [],
});
const office = (name: string, x = 0, id?: string) => ({ id, name, payload: payload(x), sourceId: "town-default-v1" });

/** A window of its own on the same account, with or without what this computer remembers. */
function computer({ isOther = false } = {}) {
  const layouts = new OfficeLayouts();
  const end = layouts.subscribe(() => {});
  if (isOther)
    for (const key of storage.keys()) if (key.startsWith(STORAGE_KEYS.agentOfficeLayouts)) storage.delete(key);
  onTestFinished(end);
  const names = () =>
    layouts
      .get()
      .layouts.flatMap(({ record }) =>
        record.is_system ? [] : `${record.name} ${record.payload.objects[0]?.position.x ?? "?"}`,
      )
      .toSorted();
  const settled = () => until(() => layouts.get().isKnown && !layouts.get().isWaiting);
  return { layouts, names, settled, end };
}
async function begin() {
  const { home } = await signedInPage();
  const cloud = home.clouds.Global;
  const saved = async () => {
    const looking = computer({ isOther: true });
    await looking.settled();
    return looking.names();
  };
  return { cloud, holds: home.world.holds, saved, ...computer() };
}

test("an office is the same on every computer, however often an answer gets lost", async () => {
  const { cloud, layouts, names, settled, saved } = await begin();
  await settled();
  cloud.fail(`POST ${PATH}`, "lost-answer");
  layouts.save(office("Ours", 1));
  expect(names()).toEqual(["Ours 1"]);
  layouts.sync();
  await settled();
  const { activeId } = layouts.get();
  expect(activeId).not.toMatch(/^local/);
  layouts.save(office("Ours", 2, activeId));
  await settled();
  expect(await saved()).toEqual(["Ours 2"]);
  layouts.remove(activeId);
  await settled();
  expect([names(), await saved(), layouts.get().activeId]).toEqual([[], [], ""]);
});

test("an office that was saved without the cloud leaves from any page", async () => {
  const { cloud, layouts, settled, end } = await begin();
  await settled();
  const refused = vi.spyOn(officeCloud, "create").mockRejectedValue(new Error("offline"));
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  layouts.save(office("Ours", 1));
  await until(() => refused.mock.calls.length > 0);
  end();
  refused.mockRestore();
  render(<UnsentOffices />);
  onTestFinished(cleanup);
  await until(() => cloud.officeLayouts("demo@example.com").length === 1);
});

test("an answer about another office changes neither of them", async () => {
  const { layouts, names, settled, saved } = await begin();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  await settled();
  layouts.save(office("Other", 1));
  await settled();
  const other = layouts.get().layouts[0]!.record;
  const real = { ...officeCloud };
  const answers = [other, { ...other, id: "town-default-v1", is_system: true }];
  for (const [index, answer] of answers.entries()) {
    const name = `Ours ${index}`;
    const created = vi
      .spyOn(officeCloud, "create")
      .mockImplementationOnce((content) => real.create(content).then(() => answer));
    layouts.save(office(name, 2));
    await until(() => created.mock.calls.length > 0);
    layouts.sync();
    await settled();
    expect(names()).toContain(`${name} 2`);
    const updated = vi
      .spyOn(officeCloud, "update")
      .mockImplementationOnce((...content) => real.update(...content).then(() => answer));
    layouts.save(office(name, 3, layouts.get().activeId));
    await until(() => updated.mock.calls.length > 0);
    layouts.sync();
    await settled();
    created.mockRestore();
    updated.mockRestore();
  }
  expect(names()).toEqual(["Other 1", "Ours 0 3", "Ours 1 3"]);
  expect(await saved()).toEqual(names());
});

test("what the cloud holds in words that nobody knows isn't made again, is shown by its name, and can be deleted", async () => {
  const { cloud, layouts, names, settled } = await begin();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  await settled();
  const real = { ...officeCloud };
  const newer = { ...payload(1), schema_version: 2 } as unknown as TownLayoutCloudPayload;
  const created = vi
    .spyOn(officeCloud, "create")
    .mockImplementation((content) => real.create({ ...content, payload: newer }));
  layouts.save(office("Ours", 1));
  await until(() => names().length === 2);
  const listed = vi.spyOn(officeCloud, "list");
  for (let times = 1; times <= 3; times++) {
    layouts.sync();
    await until(() => listed.mock.calls.length >= times);
    await listed.mock.results.at(-1)!.value;
  }
  expect([created.mock.calls.length, names(), cloud.officeLayouts("demo@example.com").length]).toEqual([
    1,
    ["Ours 1", "Ours ?"],
    1,
  ]);
  layouts.remove(layouts.get().layouts.find(({ isUnreadable }) => isUnreadable)!.record.id);
  await until(() => cloud.officeLayouts("demo@example.com").length === 0);
  expect(names()).toEqual(["Ours 1"]);
});

test("two computers change the same office: both versions stay, and the second one is told", async () => {
  const { layouts, settled, saved, names } = await begin();
  await settled();
  const id = layouts.save(office("Ours", 1))!;
  await settled();
  const other = computer({ isOther: true });
  await other.settled();
  const { activeId } = layouts.get();
  expect(id).not.toBe(activeId);
  other.layouts.save(office("Ours", 5, activeId));
  await other.settled();
  layouts.save(office("Ours", 7, activeId));
  const basis = workKey(layouts.get().layouts.find(({ record }) => record.id === activeId)!.record);
  await settled();
  expect(names()).toEqual(["Ours 2 7", "Ours 5"]);
  expect(layouts.get().copies).toEqual(["Ours 2"]);
  expect(await saved()).toEqual(names());
  // What was begun before goes on in the copy.
  layouts.save({ ...office("Ours", 8, layouts.get().activeId), basis });
  await settled();
  expect(names()).toEqual(["Ours 2 8", "Ours 5"]);
});

test("unsaved work on an office that another computer deletes isn't lost with it", async () => {
  const { layouts, settled, saved, names } = await begin();
  await settled();
  layouts.save(office("Ours", 1));
  layouts.save(office("Theirs", 2));
  await settled();
  const idOf = (name: string) => layouts.get().layouts.find(({ record }) => record.name === name)!.record.id;
  layouts.keepDraft(idOf("Ours"), { name: "Ours", payload: payload(3) });
  const other = computer({ isOther: true });
  await other.settled();
  for (const name of ["Ours", "Theirs"]) other.layouts.remove(idOf(name));
  await other.settled();
  expect(await saved()).toEqual([]);
  layouts.sync();
  await until(() => names().join() === "Ours 2 1");
  await settled();
  expect(layouts.get().drafts).toMatchObject([{ of: idOf("Ours 2"), payload: payload(3) }]);
});

test("without the cloud one goes on working, and it is sent later, once; a damaged memory costs only itself", async () => {
  const { cloud, layouts, settled, saved, end } = await begin();
  await settled();
  cloud.fail(`GET ${PATH}`, "reset");
  layouts.save(office("Ours", 1));
  layouts.save(office("Ours", 2, layouts.get().activeId));
  layouts.keepDraft(layouts.get().activeId, { name: "Ours", payload: payload(3) });
  end();
  // As after the next start.
  const later = computer();
  await later.settled();
  expect([later.names(), await saved()]).toEqual([["Ours 2"], ["Ours 2"]]);
  later.end();

  const [key] = storage.keys().filter((one) => one.startsWith(STORAGE_KEYS.agentOfficeLayouts));
  storage.setString(key!, "{half");
  const damaged = computer();
  await damaged.settled();
  expect(damaged.names()).toEqual(["Ours 2"]);
  damaged.end();
  storage.setString(key!, "[]");
  await computer().settled();
  const aside = storage.keys().filter((one) => one.startsWith(`${key!}:damaged`));
  expect(new Set(aside.map((one) => storage.getString(one)))).toEqual(new Set(["[]", "{half"]));
});

test("what this version can't read stays as it is, whatever one does, for the version that can", async () => {
  const { cloud, layouts, settled, end } = await begin();
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
  onTestFinished(() => void vi.restoreAllMocks());
  await settled();
  layouts.save(office("Ours", 1));
  await settled();
  const { activeId } = layouts.get();
  cloud.fail(`GET ${PATH}`, { hold: "offline" });
  layouts.save(office("Loft", 2));
  layouts.keepDraft(activeId, { name: "Ours", payload: payload(3) });
  end();
  const [key] = storage.keys().filter((one) => one.startsWith(STORAGE_KEYS.agentOfficeLayouts));
  /** Another version calls the pieces of an office by another name. */
  const written = (from: string, to: string) => storage.setString(key!, storage.getString(key!)!.replaceAll(from, to));
  const [known, strange] = ['"objects":', '"things":'];
  written(known, strange);

  const older = computer();
  await until(() => older.names().length === 2);
  expect(older.names()).toEqual(["Loft ?", "Ours 1"]);
  older.layouts.save(office("Ours", 5, activeId));
  older.layouts.keepDraft(activeId, { name: "Ours", payload: payload(6) });
  await older.settled();
  expect(cloud.officeLayouts("demo@example.com").map(({ name }) => name)).toEqual(["Ours"]);
  older.end();

  written(strange, known);
  const newer = computer();
  await newer.settled();
  expect(newer.names()).toEqual(["Loft 2", "Ours 2 3", "Ours 5"]);
  expect(newer.layouts.get().drafts).toMatchObject([{ of: activeId, payload: payload(6) }]);
});

test("what was done to the house's own office while the right to change it was taken away becomes an own one", async () => {
  const { cloud, layouts, names, settled, saved } = await begin();
  const house = { id: "harbour", name: "Harbour", is_default: true, payload: { ...payload(0) } };
  cloud.offerOffices({ ...house, editable: true });
  layouts.sync();
  await settled();
  layouts.save(office("Harbour", 4, "harbour"));
  cloud.offerOffices({ ...house, editable: false });
  await until(() => names().length === 1);
  await settled();
  expect([names(), layouts.get().separated, await saved()]).toEqual([["Harbour 2 4"], ["Harbour 2"], ["Harbour 2 4"]]);
  expect(layouts.get().layouts.find(({ record }) => record.id === "harbour")).toMatchObject({
    isUnsent: false,
    record: { editable: false, payload: payload(0) },
  });
});

test("another account sees nothing of it, and the first one finds its unsaved work again", async () => {
  const { cloud, layouts, names, settled } = await begin();
  await settled();
  layouts.save(office("Ours", 1));
  await settled();
  const { activeId } = layouts.get();
  layouts.keepDraft(activeId, { name: "Ours", payload: payload(4) });
  clearAllAuthState();
  await until(() => names().length === 0);
  persistVornAuthBundle(cloud.signIn("demo@example.com"), true);
  await settled();
  expect(names()).toEqual(["Ours 1"]);
  expect(layouts.get().drafts).toMatchObject([{ of: activeId, payload: payload(4) }]);
});

test.each(["create", "activate", "update", "remove", "list"] as const)(
  "whoever signs out while the cloud is silent about a step (%s) leaves nothing in the next account, and loses nothing",
  async (step) => {
    const { cloud, holds, layouts, names, settled } = await begin();
    await settled();
    if (step !== "create" && step !== "activate") {
      layouts.save(office("Ours", 1));
      await settled();
    }
    const { activeId } = layouts.get();
    const request = {
      create: `POST ${PATH}`,
      activate: `PUT ${PATH}/active`,
      update: `PATCH ${PATH}/${activeId}`,
      remove: `DELETE ${PATH}/${activeId}`,
      list: `GET ${PATH}`,
    }[step];
    cloud.fail(request, { hold: step });
    if (step === "create" || step === "activate") layouts.save(office("Ours", 1));
    else if (step === "remove") layouts.remove(activeId);
    else layouts.save(office("Ours", 2, activeId));
    await holds.held(step);

    clearAllAuthState();
    persistVornAuthBundle(cloud.signIn("slider@example.com"), true);
    await until(() => names().length === 0 && layouts.get().isKnown);
    expect(holds.release(step)).toBe(true);
    await settled();
    expect([names(), layouts.get().drafts, cloud.officeLayouts("slider@example.com")]).toEqual([[], [], []]);

    clearAllAuthState();
    persistVornAuthBundle(cloud.signIn("demo@example.com"), true);
    const expected = { create: ["Ours 1"], activate: ["Ours 1"], update: ["Ours 2"], remove: [], list: ["Ours 2"] }[
      step
    ];
    await until(() => names().join() === expected.join() && layouts.get().isKnown);
    await settled();
    expect([names(), cloud.officeLayouts("demo@example.com").length]).toEqual([expected, expected.length]);
  },
);
