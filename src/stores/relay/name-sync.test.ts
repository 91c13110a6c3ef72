import { expect, test } from "vitest";
import { createCloudDeviceNameSync } from "./name-sync.ts";

test("of two computers that rename a device at once, the one whose name doesn't stay hears of the other", async () => {
  const place = { cloud: "Study", device: "Study" };
  const computer = () => {
    const told: string[] = [];
    const sync = createCloudDeviceNameSync({
      current: () => true,
      readCloud: async () => place.cloud,
      writeCloud: async (name) => (place.cloud = name),
      readLocal: async () => place.device,
      writeLocal: async (name) => (place.device = name),
      publish: () => {},
      overruled: (name) => told.push(name),
    });
    return { ...sync, told };
  };
  const [one, other] = [computer(), computer()];
  await Promise.all([one.sync(), other.sync()]);
  await one.rename("Attic");
  await other.rename("Cellar");
  for (let passes = 0; passes < 3; passes++) await Promise.all([one.sync(), other.sync()]);
  expect([one.told, other.told, place]).toEqual([["Cellar"], [], { cloud: "Cellar", device: "Cellar" }]);

  // Later it is no surprise.
  await one.rename("Attic");
  await other.sync();
  expect(other.told).toEqual([]);
});

test.each([true, false])(
  "a device whose rename got no answer is called as the cloud has it (done: %s)",
  async (isDone) => {
    let name = "Study";
    const published: string[] = [];
    const sync = createCloudDeviceNameSync({
      current: () => true,
      readCloud: async () => name,
      writeCloud: async (wanted) => {
        if (isDone) name = wanted;
        throw new TypeError("fetch failed");
      },
      readLocal: async () => name,
      writeLocal: async () => {},
      publish: (known) => published.push(known),
      overruled: () => {},
    });
    const told = await sync.rename("Attic").catch((error: Error) => error.message);
    expect([told, published[0]]).toEqual(isDone ? ["Attic", "Attic"] : ["fetch failed", undefined]);
  },
);
