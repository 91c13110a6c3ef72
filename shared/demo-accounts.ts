import { optional, readJson, record, text, type ReadBy } from "./readers.ts";

/** Set by a simulated home only: its accounts as JSON, for strangers who want to look around. */
export const DEMO_ACCOUNTS_SETTING = "MORVANE_DEMO_ACCOUNTS";
/** The same in pages that a simulated home serves to any browser, as a `meta` element. */
export const DEMO_ACCOUNTS_MARK = "demo-accounts";

/** With three digits behind it, it is a code that gives a device in a simulated cloud. */
export const DEMO_DEVICE_CODE = "TOLVCLOUDRENT";

const demoAccount = record({ identifier: text(200), password: text(200), code: text(20) });
const demoAccounts = record({ CN: optional(demoAccount), Global: optional(demoAccount) });
export type DemoAccount = ReadBy<typeof demoAccount>;
export type DemoAccounts = ReadBy<typeof demoAccounts>;

export const readDemoAccounts = (json: string): DemoAccounts | undefined => readJson(json, demoAccounts);
