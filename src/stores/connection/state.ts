import type { DesktopRoute, RouteKind } from "#shared/device-route.ts";
import type { DeviceBinding, ManualHint } from "#src/services/devices/index.ts";
import type { SocketStatus } from "#src/services/chat/socket-client.ts";
import { Listeners } from "#shared/listeners.ts";
import type { ConnectionResult, PresenceVerdict } from "#src/utils/connection/index.ts";

export type { ConnectionResult };

export type ConnectionPhase =
  | "idle"
  | "discovering"
  | "connecting_lan"
  | "connecting_p2p"
  | "connecting_cloud"
  | "connected"
  | "reconnecting"
  | "failed";

const SETTLED: ReadonlySet<ConnectionPhase> = new Set(["idle", "connected", "failed"]);

/** Whether an attempt is under way. */
export const isConnecting = (phase: ConnectionPhase): boolean => !SETTLED.has(phase);

/** Why an attempt runs: for the first time, because the user wants it again, or by itself. */
export type ConnectionIntent = "connect" | "reconnect" | "recover";

/** What a screen wants to know of an attempt that it asked for. */
export type ConnectFeedback = {
  /** Nothing answered on the local network. */
  onLocalNetworkFailure?: (() => void) | undefined;
  /** The device belongs to another account by now. */
  onBindingRejected?: (() => void) | undefined;
};

export type ConnectOptions = ConnectFeedback & {
  /** What the account's list says of the device. */
  binding?: DeviceBinding | undefined;
  intent?: ConnectionIntent | undefined;
  /** An attempt that runs looks for the device where it isn't any more. */
  hasMoved?: boolean | undefined;
  /** A connection that is ready to take the place of the present one. */
  prepared?: ConnectionResult | undefined;
};

export type DisconnectOptions = {
  /** What those hear whose work belonged to the device. */
  reason?: string;
  intent?: ConnectionIntent;
  /** The device isn't the account's any more, so its pages go, too. */
  leaveWorkspace?: boolean;
};

/** Hears of it when the pages of a device have to go. */
export const deviceLeft = new Listeners();

export type ProbeOptions = {
  /** In place of what the account's list says. */
  bindingOverride?: DeviceBinding | undefined;
  manualHint?: ManualHint | undefined;
  /** False while another try may still find the device; "unreachable" is then answered, but not kept. */
  confirmUnreachable?: boolean;
};

/** `at` in milliseconds since 1970. */
export type ConnectionEvent = {
  deviceSn: string;
  at: number;
  phase: ConnectionPhase;
  mode?: RouteKind | undefined;
  error?: string | undefined;
};

/** The page's connection to the device that it works with. */
export type ConnectionState = {
  phase: ConnectionPhase;
  /** For the user, why the last attempt failed that has ended; empty when there is nothing to add. */
  phaseDetail: string;
  /** The last attempt that has ended found a device that doesn't belong to the account. Others may do better. */
  isDenied: boolean;
  /** Also kept while the host has no way to the device, so that work goes on when there is one again. */
  result: ConnectionResult | null;
  /** The device that is connected, or is to be. */
  targetSn: string | null;
  /** The last error, for logs. */
  error: string;
  /** The chat keeps this up to date. */
  socketStatus: SocketStatus;
  /** A new one means that what began before belongs to an earlier connection. */
  activeAttemptId: string | null;
  connectionIntent: ConnectionIntent;
  /** By canonical serial number: the host's way to the device, null when it has none, absent while it doesn't know. */
  routesBySn: Readonly<Record<string, DesktopRoute | null>>;
  /** By canonical serial number, what the page itself found out about the devices. */
  presenceBySn: Readonly<Record<string, PresenceVerdict>>;
  /** What became of the connections, oldest first. For looking into problems. */
  events: readonly ConnectionEvent[];

  /** Settles when the attempt has ended; the state tells how. Of several attempts the last one counts. */
  connect: (deviceSn: string, options?: ConnectOptions) => Promise<void>;
  disconnect: (options?: DisconnectOptions) => void;
  /** Begins anew with the same device. */
  reconnect: (options?: ConnectFeedback & { automatic?: boolean; hasMoved?: boolean }) => Promise<void>;
  /** Finds out whether a device is there without connecting to it. */
  probeReachability: (deviceSn: string, options?: ProbeOptions) => Promise<PresenceVerdict>;
  /** Forgets what is known of all other devices. */
  prunePresenceForDevices: (deviceSns: readonly string[]) => void;
  pushEvent: (event: ConnectionEvent) => void;
  clearEvents: () => void;
  /** Forgets the address that the user gave for the device. */
  clearManualHint: (deviceSn: string) => void;
};

/** Without any device. */
export const disconnected = {
  phase: "idle",
  phaseDetail: "",
  isDenied: false,
  result: null,
  targetSn: null,
  error: "",
  socketStatus: "disconnected",
  activeAttemptId: null,
  connectionIntent: "connect",
} satisfies Partial<ConnectionState>;
