import { randomUUID } from "node:crypto";
import { join } from "node:path";
import {
  CLOUD_PROXY_PREFIXES,
  gatewaySettings,
  SIMULATED_HOME_SETTING,
  SOCIAL_SETTINGS,
} from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import type { Region } from "#shared/cloud-protocol.ts";
import { claimAddresses } from "./claim-addresses.ts";
import type { AccountSeed } from "./cloud/accounts.ts";
import { startCloud } from "./cloud/start.ts";
import type { SimulatedCloud } from "./cloud/start.ts";
import { cloudState, emptyState } from "./cloud/state.ts";
import { serveControl } from "./control/control.ts";
import type { Scenario } from "./device/scenario/steps.ts";
import { startDevice } from "./device/start.ts";
import type { CloudForDevices, SimulatedDevice } from "./device-and-cloud.ts";
import { keptRecord } from "./kept-record.ts";
import { servePages } from "./pages.ts";
import { seededAccounts, seededDevices } from "./seeds.ts";
import { newWorld } from "./world.ts";
import type { World } from "./world.ts";

export type HomeOptions = {
  /** The folder with the built pages; they are then served to any browser. */
  pages?: string;
  /** The port of the pages. */
  port?: number;
  /** What the first device holds and answers, in place of the seeded conversations. */
  scenario?: Scenario;
  /** Opens an address through which another process steers the home. */
  control?: boolean;
  /** The folder in which accounts and sign-ins outlive the run. */
  keep?: string;
  /** 0 for tests: scripts stop at holds only. */
  pace?: 0 | 1;
  world?: World;
  /** Told of every code that the cloud would have sent. */
  onCode?: (line: string) => void;
};

export type Home = Awaited<ReturnType<typeof startHome>>;
