import { createHash } from "node:crypto";
import { join } from "node:path";
import { jsonStateFile } from "#platform/state-file.ts";
import { filledText, record } from "#shared/readers.ts";
import type { Host } from "../host.ts";
import { deviceLabelFor } from "./addresses.ts";

const FILE = "app-frames.json";

/**
 * What apps keep in the browser lies below the address of their frame, and outlives a sign-out. So another account of this
 * computer gets other addresses; the first one keeps those that stand for the device alone.
 */
export function frameLabels({
  folder,
  log,
  account,
  owedWrites,
}: Pick<Host, "folder" | "log" | "account" | "owedWrites">): (deviceSn: string) => string {
  const file = jsonStateFile(join(folder, FILE), record({ first: filledText(64) }), log);
  let first = file.read()?.first;
  return (deviceSn) => {
    const ownerId = account.currentDesktopNotificationSession()?.ownerId;
    if (ownerId === undefined) return deviceLabelFor(deviceSn);
    const own = createHash("sha256").update(ownerId).digest("hex");
    if (first === undefined) {
      first = own;
      const write = () => file.write({ first: own });
      try {
        write();
      } catch (error) {
        owedWrites.owe(FILE, error, write);
      }
    }
    return deviceLabelFor(own === first ? deviceSn : `${deviceSn} ${ownerId}`);
  };
}
