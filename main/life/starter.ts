import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Log } from "#platform/shell.ts";
import { jsonStateFile } from "#platform/state-file.ts";
import { cloudAddresses } from "#shared/cloud-addresses.ts";
import { REGIONS } from "#shared/cloud-protocol.ts";
import { readJson } from "#shared/readers.ts";
import { starter, STARTER_SETTING } from "#shared/starter.ts";

type Start = {
  folder: string;
  settings: Readonly<Record<string, string | undefined>>;
  arguments: readonly string[];
  log: Log;
};

/**
 * A link starts the bare host, which knows no cloud and brings no simulated home. What had started the application the last
 * time does it whole; undefined where that isn't known or needed.
 */
export function wholeStart({ folder, settings, arguments: given, log }: Start): (() => void) | undefined {
  const kept = jsonStateFile(join(folder, "starter.json"), starter, log);
  const told = settings[STARTER_SETTING];
  if (told !== undefined) {
    const now = readJson(told, starter);
    try {
      if (now && JSON.stringify(kept.read()) !== JSON.stringify(now)) kept.write(now);
    } catch (error) {
      log("warning", "[host] a start by a link won't find its cloud", error);
    }
    return undefined;
  }
  if (REGIONS.some((region) => cloudAddresses(settings, region))) return undefined;
  const known = kept.read();
  if (!known || !existsSync(known.script)) return undefined;
  const options = given.filter((one) => one === "--headless" || /^[a-z][\w+.-]*:/i.test(one));
  return () =>
    spawn(process.execPath, [known.script, ...options], {
      cwd: dirname(known.script),
      detached: true,
      stdio: "ignore",
      windowsHide: true,
      env: { ...settings, ...known.settings },
    }).unref();
}
