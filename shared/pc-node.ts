/** How a device's agents reach this computer: the words of that socket, version 1. */
import {
  constant,
  count,
  filledText,
  flag,
  isRecord,
  list,
  matching,
  oneOf,
  openRecord,
  optional,
  type ReadBy,
  record,
  text,
  whole,
} from "./readers.ts";

export const BROWSER_ACTIONS = [
  "navigate",
  "snapshot",
  "click",
  "type",
  "scroll",
  "back",
  "get_images",
  "screenshot",
  "close",
] as const;
export const FILE_ACTIONS = ["file.list", "file.read"] as const;
export const UI_ACTIONS = [
  "ui.list-apps",
  "ui.list-windows",
  "ui.launch",
  "ui.snapshot",
  "ui.desktop-snapshot",
  "ui.focus",
  "ui.invoke",
  "ui.click",
  "ui.move-cursor",
  "ui.drag",
  "ui.type-text",
  "ui.set-value",
  "ui.scroll",
  "ui.keystroke",
  "ui.invoke-menu",
  "ui.verify",
  "ui.zoom",
  "ui.set-window-frame",
  "ui.clipboard-read",
  "ui.clipboard-write",
  "ui.kill-app",
  "ui.task-complete",
] as const;
export const SHELL_ACTIONS = ["ps.submit", "ps.query", "ps.cancel", "ps.plan", "ps.permissions", "ps.revoke"] as const;

export type BrowserAction = (typeof BROWSER_ACTIONS)[number];
const readAction = oneOf(...BROWSER_ACTIONS, ...FILE_ACTIONS, ...UI_ACTIONS, ...SHELL_ACTIONS);

export const BROWSER_CAPABILITIES: readonly string[] = BROWSER_ACTIONS.map((action) => `pc.browser.${action}`);
export const PC_FILE_CAPABILITIES: readonly string[] = ["pc.file.list", "pc.file.read"];
export const SHELL_CAPABILITIES: readonly string[] = ["pc.ps.files", "pc.ps.shell"];

export const PC_NODE_PATH = "/ws/pc-node";
/** Another installation has taken over this computer's place at the device. */
export const HOST_REPLACED_CODE = 4409;
/** Characters of the JSON text of a result. */
export const LONGEST_RESULT = 8_388_608;
/** Sessions of a device's agents. */
export const SESSION_PREFIX = "morvane:";

export type BrowserHostReady = {
  type: "ready";
  v: 1;
  capabilities: string[];
  node_name: string;
  platform: string;
  host_instance_id: string;
};

export const readyAcknowledgement = record({
  type: constant("ready_ack"),
  v: constant(1),
  node_id: filledText(256),
  device_time_ms: whole,
});

/** Devices also write null for none: the first page of a folder has no cursor yet. */
const given = (value: unknown) =>
  isRecord(value) ? Object.fromEntries(Object.entries(value).filter(([, one]) => one !== null)) : undefined;

/** A command as it came, with all that its action needs. */
const command = openRecord({
  type: constant("command"),
  v: constant(1),
  id: text(65_536),
  action: readAction,
  session_id: text(65_536),
  deadline_ms: (value: unknown) => (typeof value === "number" ? value : undefined),
  params: optional(given),
});
export type BrowserHostCommand = ReadBy<typeof command>;
export const wireCommand = (value: unknown): BrowserHostCommand | undefined =>
  isRecord(value) && isRecord(value["params"] ?? {}) ? command(value) : undefined;

/** What a controller answers to a command. */
export type CommandAnswer =
  | ({ success: true } & Record<string, unknown>)
  | { success: false; code: string; error: string };
export const commandAnswer = openRecord({ success: flag, code: optional(text(128)), error: optional(text(4096)) });

export type BrowserHostResult = { type: "result"; v: 1; id: string; ok: boolean; code?: string; error?: string };

/** One for each account; cookies and rights of agents belong to it. */
const PARTITION = /^morvane-browser-[0-9a-f]{32}$/;
export const browserHostPartitionName = (ownerDigest: string): string => `morvane-browser-${ownerDigest.slice(0, 32)}`;
export const isBrowserHostPartition = (value: unknown): value is string =>
  typeof value === "string" && PARTITION.test(value);
export const browserHostPartitionText = matching(PARTITION, 128);

export const pcFileHostStatus = record({
  authorized: flag,
  root_name: optional(text()),
  authorization_scope: optional(oneOf("directory", "filesystem_root", "all_drives")),
  capabilities: list(text(128), 32),
  host_enabled: flag,
});
export type PCFileHostStatus = ReadBy<typeof pcFileHostStatus>;

/** What an agent does in other programs, as devices and screens may know it. */
export const pcUITask = record({
  task_id: text(64),
  state: text(64),
  app: optional(text(256)),
  window: optional(text(256)),
  action: optional(text(64)),
  issued_at: whole,
  expires_at: whole,
  snapshot_revision: count,
  user_input_epoch: count,
  needs_fresh_observe: flag,
  risk_level: oneOf("low", "medium", "high"),
});
export type PCUITaskView = ReadBy<typeof pcUITask>;

export const pcUIHostStatus = record({
  available: flag,
  authorized: flag,
  permission: oneOf("granted", "denied", "unknown", "driver_missing", "unsupported"),
  capabilities: list(text(128), 64),
  driver_version: optional(text(64)),
  task: optional(pcUITask),
});
export type PCUIHostStatus = ReadBy<typeof pcUIHostStatus>;

/** A page in which an agent works here, as the workspace shows it. */
export const guestState = record({
  session_id: text(512),
  address: text(),
  title: text(),
  loading: flag,
  canGoBack: flag,
  /** How wide the page's content is, in its own pixels. */
  contentWidth: count,
});
export type GuestState = ReadBy<typeof guestState>;

/** One picture of such a page. */
export const guestPicture = record({
  bytes: (value: unknown) => (value instanceof Uint8Array ? value : undefined),
  width: count,
  height: count,
});
export type GuestPicture = ReadBy<typeof guestPicture>;
