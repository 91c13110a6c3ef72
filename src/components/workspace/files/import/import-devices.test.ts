import { expect, test } from "vitest";
import { contextImportSource } from "#shared/context-import.ts";
import { buildImportDevices } from "./import-devices.ts";

const source = (device_key: string, device_name: string) =>
  contextImportSource({ source_id: device_key, target_path: "/a", device_key, device_name, agent: "codex" })!;

test("a computer stands once in the list, also when it had another name in another network", () => {
  const probe = { deviceName: "Studio", osUser: "ann", agents: [] };
  const sources = [source("own", "Studio.fritz.box"), source("other", "Laptop")];
  const devices = buildImportDevices({ probe, ownKey: "own", sources, nodes: [], selfHostConnected: false });
  expect(devices.map(({ name, connection, sourceCount }) => [name, connection, sourceCount])).toEqual([
    ["Studio", "local", 1],
    ["Laptop", "offline", 1],
  ]);
});
