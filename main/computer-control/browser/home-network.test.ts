import { expect, test } from "vitest";
import { hasNoDetour, leadsHome } from "./home-network.ts";

const names: Record<string, string[]> = {
  "shop.example": ["93.184.216.34", "2606:2800::1"],
  "trick.example": ["93.184.216.34", "127.0.0.1"],
  "router.example": ["192.168.1.1"],
  "six.example": ["fd00::5"],
  // Some ways out of a network answer every name with such an address.
  "detour.example": ["198.18.0.9"],
};
const resolve = async (name: string) => {
  const found = names[name];
  if (!found) throw new Error("no such name");
  return found.map((address) => ({ address }));
};

test.each([
  ["http://localhost:8888/", true],
  ["http://2130706433/", true],
  ["http://0/", true],
  ["http://[::1]:80/", true],
  ["http://[::ffff:127.0.0.1]/", true],
  ["http://nas/", true],
  ["http://printer.local./", true],
  ["http://10.0.0.7/admin", true],
  ["http://100.100.3.4/", true],
  ["https://trick.example/", true],
  ["https://router.example/", true],
  ["https://six.example/", true],
  ["https://shop.example/", false],
  ["https://detour.example/", false],
  ["https://nobody.example/", false],
  ["https://8.8.8.8/", false],
])("%s leads home: %s", async (address, expected) => {
  expect(await leadsHome(address, resolve)).toBe(expected);
});

test("where every name is answered with a detour, what seems to come from here doesn't", async () => {
  const detour = async () => [{ address: "198.18.0.9" }];
  const nobody = () => Promise.reject(new Error("no network"));
  expect([await hasNoDetour(detour), await hasNoDetour(async () => [{ address: "192.0.2.1" }])]).toEqual([false, true]);
  expect(await hasNoDetour(nobody)).toBe(true);
});
