import { createHash } from "node:crypto";
import { join } from "node:path";
import { jsonStateFile } from "#platform/state-file.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { dictionary, filledText, optional, record, time } from "#shared/readers.ts";
import type { Host } from "../host.ts";
import { deviceLabelFor } from "./addresses.ts";

/** Of the device in the address of an app's frame. */
export type LabelOf = (deviceSn: string, appName: string, madeAt: number | undefined) => string;

const FILE = "app-frames.json";
const MOST_APPS = 1000;

/** When the first app of a name was made that had this address, and the one that was opened last. */
const namesakes = record({ first: time, last: time });
const labels = record({ first: optional(filledText(64)), apps: optional(dictionary(namesakes, MOST_APPS)) });

/**
 * What apps keep in the browser lies below the address of their frame, and outlives a sign-out and the app itself. So
 * another account of this computer gets other addresses, and so does an app with the name of a deleted one. The first of
 * each keeps those that stand for the device alone. Only the time at which an app was made tells it from another; newer
 * versions have the same.
 */
export function frameLabels({
  folder,
  log,
  account,
  owedWrites,
}: Pick<Host, "folder" | "log" | "account" | "owedWrites">): LabelOf {
  const file = jsonStateFile(join(folder, FILE), labels, log);
  let first: string | undefined;
  const apps = new BoundedMap<string, { first: number; last: number }>(MOST_APPS);
  /** For the moment, and it may be whole: a damaged file is put aside. */
  let isUnread = false;
  const keep = () => {
    if (isUnread) return;
    const write = () => file.write({ ...(first !== undefined && { first }), apps: Object.fromEntries(apps) });
    try {
      write();
    } catch (error) {
      owedWrites.owe(FILE, error, write);
    }
  };
  const load = () => {
    const isThere = file.exists();
    const known = file.read();
    isUnread = !known && file.exists();
    // Nobody learns from a damaged file whose the first addresses were, and another one mustn't get them.
    first = !known && isThere ? "nobody" : known?.first;
    for (const [place, found] of Object.entries(known?.apps ?? {})) apps.set(place, found);
    if (!known && isThere) keep();
  };
  load();

  /** What the address stands for, apart from the app's name. */
  const ownerOf = (deviceSn: string): string => {
    const ownerId = account.currentDesktopNotificationSession()?.ownerId;
    if (ownerId === undefined) return deviceSn;
    const own = createHash("sha256").update(ownerId).digest("hex");
    if (first === undefined) {
      first = own;
      keep();
    }
    return own === first ? deviceSn : `${deviceSn} ${ownerId}`;
  };

  return (deviceSn, appName, madeAt) => {
    if (isUnread) load();
    const owner = ownerOf(deviceSn);
    // Who looks into the file finds no names.
    const place = deviceLabelFor(`${appName} ${owner}`);
    const before = apps.get(place);
    // Who doesn't know it means the one that was there last.
    const made = madeAt ?? before?.last;
    if (made === undefined) return deviceLabelFor(owner);
    const now = { first: before?.first ?? made, last: made };
    apps.set(place, now);
    if (before?.last !== made) keep();
    return deviceLabelFor(made === now.first ? owner : `${owner} ${made}`);
  };
}
