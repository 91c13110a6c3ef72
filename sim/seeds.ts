import { join } from "node:path";
import type { Region } from "#shared/cloud-protocol.ts";
import type { AccountSeed } from "./cloud/accounts.ts";
import { FIRST_AGREEMENT } from "./cloud/consent.ts";
import type { SessionSeed } from "./cloud/tokens.ts";
import type { FirstFile } from "./device/files/folder.ts";
import { chineseFiles } from "./device/chinese/files.ts";
import { chineseScenario } from "./device/chinese/scenario.ts";
import { demoScenario } from "./device/scenario/demo.ts";
import { familyFiles } from "./device/scenario/demo-files.ts";
import { lakePictures } from "./device/scenario/demo-pictures.ts";
import { documents } from "./device/scenario/demo-documents.ts";
import type { Scenario } from "./device/scenario/steps.ts";

const shared = {
  password: "tolv-demo-1",
  fixedCode: "246810",
  cloudConsent: { version: FIRST_AGREEMENT, at: "2026-10-04T08:00:00.000Z" },
};

/** Who can sign in to a fresh home. The password is no secret. */
export const seededAccounts: Record<Region, AccountSeed & typeof shared> = {
  Global: { ...shared, identifier: "demo@example.com", name: "Robin Vale", google: "demo@example.com" },
  CN: { ...shared, identifier: "13800000000", name: "林晓", wechat: "wechat-demo" },
};

/** Where else they are signed in. */
export const otherSignIns: Record<Region, SessionSeed[]> = {
  Global: [
    { daysAgo: 0.1, device_name: "Robin’s phone", platform: "ios", client_name: "Morvane Tolv for iPhone" },
    { daysAgo: 4, device_name: "Morvane Web on Windows", platform: "web", client_name: "Morvane Web" },
    { daysAgo: 28, device_name: "Old tablet", platform: "android", client_name: "Morvane Tolv for Android" },
  ],
  CN: [
    { daysAgo: 0.1, device_name: "林晓的手机", platform: "ios", client_name: "Morvane Tolv for iPhone" },
    { daysAgo: 4, device_name: "Morvane Web on Windows", platform: "web", client_name: "Morvane Web" },
    { daysAgo: 28, device_name: "旧平板", platform: "android", client_name: "Morvane Tolv for Android" },
  ],
};

/** For whom the cloud wants a puzzle solved, or an authenticator's code, before it signs them in. No device is theirs. */
export const challengedAccounts: Record<Region, AccountSeed[]> = {
  Global: [
    { ...shared, identifier: "slider@example.com", name: "Sam Slider", challenge: "slider" },
    { ...shared, identifier: "authenticator@example.com", name: "Ann Totp", challenge: "totp" },
  ],
  CN: [
    { ...shared, identifier: "13800000001", name: "周滑", challenge: "slider" },
    { ...shared, identifier: "13800000002", name: "吴令", challenge: "totp" },
  ],
};

const shown = ({ identifier, password, fixedCode: code }: AccountSeed & typeof shared) => ({
  identifier,
  password,
  code,
});
/** What a stranger needs to get in. */
export const demoAccounts = { Global: shown(seededAccounts.Global), CN: shown(seededAccounts.CN) };

/** The application as WeChat knows it, and the page on which users confirm who they are. */
export const SIMULATED_WECHAT = { appId: "wx0123456789abcdef", page: "/sim/wechat/qrconnect" };

type DeviceSeed = {
  name: string;
  /** Whose account has it, where each region's has devices of its own. */
  region: Region;
  language?: "zh";
  scenario: Scenario;
  lan: boolean;
  clientAccess?: boolean;
  meetings?: number;
  schedules?: boolean;
  messengers?: boolean;
  /** The folder with the files that lie on it at first. */
  firstFiles?: string;
  /** So many pictures lie on it that are drawn when somebody looks at them. */
  pictures?: number;
  /** Further ones, which are made there. */
  madeFiles?: Record<string, FirstFile>;
};

export const seededDevices: DeviceSeed[] = [
  {
    name: "Study",
    region: "Global",
    scenario: demoScenario,
    lan: true,
    meetings: 3000,
    schedules: true,
    messengers: true,
    firstFiles: join(import.meta.dirname, "device/seed-files"),
    pictures: 100_000,
    madeFiles: { ...familyFiles, ...documents, ...lakePictures },
  },
  {
    name: "Cabin",
    region: "Global",
    scenario: { name: "a second device, far away", device: { switchesOnly: true }, looksUp: true, turns: [] },
    lan: false,
    clientAccess: false,
    messengers: true,
  },
  {
    name: "书房",
    region: "CN",
    language: "zh",
    scenario: chineseScenario,
    lan: true,
    meetings: 600,
    schedules: true,
    messengers: true,
    pictures: 20_000,
    madeFiles: chineseFiles,
  },
  {
    name: "小木屋",
    region: "CN",
    language: "zh",
    scenario: { name: "a second device, far away", looksUp: true, turns: [] },
    lan: false,
  },
];
