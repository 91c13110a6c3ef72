import { onTestFinished } from "vitest";
import { SIMULATED_HOME_SETTING } from "#shared/cloud-addresses.ts";
import { hostForTest } from "./host.ts";

/** A host among simulated devices, with the test's own code as the page of its main window. */
export async function devicePageForTest() {
  const opened = hostForTest({ settings: { [SIMULATED_HOME_SETTING]: "1" } });
  const desktop = await opened.open();
  globalThis.desktop = desktop;
  onTestFinished(() => void (globalThis.desktop = undefined));
  return { ...opened, desktop, devices: opened.host.devices };
}
