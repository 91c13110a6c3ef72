import { expect, test } from "vitest";
import { LocalHttpError } from "#src/services/local-server/index.ts";
import { computerDeviceNames, listPowerShellComputers, setComputerAgentUsage } from "./computers.ts";
import { isValidHomeAssistantMatterCode, localServiceOf } from "./smart-home.ts";

test("computers of one name are told apart by the end of their ids", () => {
  const names = (...computers: [id: string, name: string][]) => [
    ...computerDeviceNames(
      computers.map(([id, name]) => ({ id, name })),
      "Computer",
    ).values(),
  ];
  expect(names(["node-11111111", "Desk"], ["node-22222222", "desk"], ["node-3", "Cellar"])).toEqual([
    "Desk · 11111111",
    "desk · 22222222",
    "Cellar",
  ]);
  expect(names(["a23456789012", "Desk"], ["b23456789012", "Desk"])).toEqual([
    "Desk · a23456789012",
    "Desk · b23456789012",
  ]);
  expect(names(["node-12345678", " "])).toEqual(["Computer · 12345678"]);
});

const row = (node_id: string, name = "") => ({ node_id, name, platform: "windows" });
const many = Array.from({ length: 65 }, (_, at) => row(`n${at}`));
test.each([
  ["two, one of them twice", { enabled: true, computers: [row("a"), row("b", "B"), row("a", "C")] }, ["a", "B"]],
  ["too many", { enabled: true, computers: many }, "INVALID_POWERSHELL_DIRECTORY"],
  ["a directory that is off", { enabled: false, computers: [] }, "INVALID_POWERSHELL_DIRECTORY"],
  ["one without an id", { enabled: true, computers: [row("a"), row("")] }, "INVALID_POWERSHELL_COMPUTER"],
  ["a device that has none", new LocalHttpError(404), []],
])("computers that work for agents: %s", async (_, answer, expected) => {
  const listWorkingComputers = async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const found = await listPowerShellComputers({ listWorkingComputers }).then(
    ({ computers }) => computers.map(({ name }) => name),
    (error: Error) => error.message,
  );
  expect(found).toEqual(expected);
});

test("a changed right counts only when the device confirms just that change", async () => {
  const change = (revision: number, answer: object) =>
    setComputerAgentUsage({ setComputerUsage: async () => answer }, "n", true, revision).catch(
      (error: Error) => error.message,
    );
  expect(await change(4, { enabled: true, revision: 5 })).toEqual({ enabled: true, revision: 5 });
  expect(await change(4, { enabled: true, revision: 6 })).toBe("INVALID_COMPUTER_AGENT_USAGE_RECEIPT");
  expect(await change(4, { enabled: false, revision: 5 })).toBe("INVALID_COMPUTER_AGENT_USAGE_RECEIPT");
  expect(await change(-1, {})).toBe("INVALID_COMPUTER_AGENT_USAGE_REVISION");
  expect(await change(4, { enabled: "true", revision: 5 })).toBe("INVALID_COMPUTER_AGENT_USAGE");
});

test("codes of Matter devices are known from others, and only the device's own service counts", () => {
  const codes = ["MT:Y.K9042C00KA0648G00", "3497-011-2332", "749701123365521327694", "https://example.com", "1234", ""];
  expect(codes.map(isValidHomeAssistantMatterCode)).toEqual([true, true, true, false, false, false]);
  const service = "morvane-home-assistant.service";
  expect(localServiceOf({ service, status: "active" })).toEqual({ service, status: "active" });
  for (const wrong of [
    { service: "other", status: "active" },
    { service, status: "active", matter_available: "yes" },
  ])
    expect(() => localServiceOf(wrong)).toThrow("home_assistant_local_service_invalid");
});
