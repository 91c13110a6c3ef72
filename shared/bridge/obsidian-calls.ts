import { constant, count, either, flag, list, optional, type ReadBy, record, text, oneOf } from "../readers.ts";
import { group, mainWindow, request } from "./kinds.ts";

const from = mainWindow;
/** Whoever is connected to the device may speak for its user there. */
const right = record({ deviceSn: text(128), bearer: text(8192) });
export type DeviceRight = ReadBy<typeof right>;

/** How the device opens its public address. A newer one has its grant already. */
const publicWay = record({
  address: text(4096),
  region: text(64),
  grant: optional(record({ token: text(8192), slug: text(256), base_url: text(4096) })),
});
export type PublicWay = ReadBy<typeof publicWay>;

/** What keeps Obsidian from the device's files, each with its own way out. */
export const obsidianTrouble = oneOf(
  "device",
  "unreachable",
  "limit",
  "no-program",
  "no-plugin",
  "old-plugin",
  "refused",
  "cancelled",
);
export type ObsidianTrouble = ReadBy<typeof obsidianTrouble>;

const linked = record({
  ok: constant(true),
  /** Agents that couldn't be let in; the vault works all the same. */
  hasAgentFailed: flag,
  /** An agent reads along only after its next start. */
  needsRestart: flag,
});
const link = either(linked, record({ ok: constant(false), error: obsidianTrouble }));
export type ObsidianLinkResult = ReadBy<typeof link>;

/** Obsidian on this computer and the files of a device. The password never comes to a page. */
export const obsidianCalls = group("obsidian", {
  /** Joins one that is under way for the same device. The agents get to read along, and the vault both ways there. */
  connect: request({ accepts: [right, list(text(256), 32), optional(publicWay)], answers: link, from }),
  /** Whether the device's folder answers at its public address. */
  isPublicReady: request({ accepts: [right, text(4096)], answers: flag, from }),
  /** Takes this computer's passwords back, and nobody else's. */
  disconnect: request({ accepts: right, answers: flag, from }),
  getState: request({
    accepts: text(128),
    answers: record({
      /** The number of the password that the vault uses. */
      credentialId: optional(count),
      isConnecting: flag,
    }),
    from,
  }),
});
