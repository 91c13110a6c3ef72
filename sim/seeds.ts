import type { Region } from "#shared/cloud-protocol.ts";
import type { AccountSeed } from "./cloud/accounts.ts";
import { demoScenario } from "./device/scenario/demo.ts";
import type { Scenario } from "./device/scenario/steps.ts";

const shared = { password: "tolv-demo-1", fixedCode: "246810" };

/** Who can sign in to a fresh home. The password is no secret. */
export const seededAccounts: Record<Region, AccountSeed & typeof shared> = {
  Global: { ...shared, identifier: "demo@example.com", name: "Robin Vale", google: "demo@example.com" },
  CN: { ...shared, identifier: "13800000000", name: "林晓", wechat: "wechat-demo" },
};

type DeviceSeed = { name: string; scenario: Scenario; lan: boolean };

export const seededDevices: DeviceSeed[] = [
  { name: "Study", scenario: demoScenario, lan: true },
  {
    name: "Cabin",
    scenario: {
      name: "a second device, far away",
      agents: [{ id: "main", name: "Tolv", isMain: true }],
      turns: [],
    },
    lan: false,
  },
];
