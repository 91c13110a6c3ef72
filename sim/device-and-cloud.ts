import type { FirmwareService } from "./device/firmware/service.ts";
import type { Things } from "./device/hardware/things.ts";
import type { Watching } from "./device/hardware/watching.ts";
import type { Power } from "./device/power.ts";
import type { BesidePart } from "./device/apps/beside.ts";
import type { AskedAction } from "./device/apps/platform-actions.ts";
import type { DiskChange } from "./device/files/disks.ts";
import type { Amount } from "./device/files/drawn/drawn-pictures.ts";
import type { HistoryRow } from "#shared/chat-history.ts";
import type { DeviceFault } from "./device/faults.ts";
import type { DeviceMemory } from "./device/memory.ts";
import type { PcNodes } from "./device/pc-node/nodes.ts";
import type { DataAccess } from "./device/messengers/data-access.ts";
import type { HostedChannels } from "./device/messengers/hosted.ts";
import type { Onboarding } from "./device/messengers/sessions.ts";
import type { Messengers } from "./device/messengers/store.ts";
import type { logsOf } from "./device/endpoints/diagnostics.ts";
import type { AgentHomes } from "./device/agents/agent-homes.ts";
import type { guideOf } from "./device/guide.ts";
import type { ScheduleStore } from "./device/schedules/store.ts";
import type { Drop, Scenario, Step } from "./device/scenario/steps.ts";
import type { HostedBindings } from "./cloud/hosted-messengers.ts";
import type { World } from "./world.ts";

/** What a device learns when it asks the cloud about the bearer that a client forwarded. */
export type BearerCheck =
  | { verdict: "owner"; subject: string }
  /** Missing, damaged, expired or revoked. */
  | { verdict: "token_missing" }
  /** A good token of another token family. */
  | { verdict: "scope_insufficient" }
  /** The device belongs to nobody, or to another account. */
  | { verdict: "unbound" }
  /** The device is bound, but this account may not use it. */
  | { verdict: "denied" }
  | { verdict: "unreachable" };

/** The cloud as a device sees it. */
export type CloudForDevices = {
  checkBearer: (bearer: string | undefined, sn: string) => BearerCheck;
  /** What `issue-bind-token` of the device answers; the cloud takes it once, within five minutes. */
  issueBindToken: (sn: string) => string;
  /** Tells the device's owner, on all their clients. */
  notifyOwner?: (sn: string, notice: Record<string, unknown>) => void;
  /** The accounts that the device's owner has with outside services. */
  connectionsOf?: (sn: string) => { id: string; service: string; status: string; owner: string }[];
  /** An agent that was encrypted for the device and waits in the cloud. It is there once. */
  takeAgentTransfer?: (
    sn: string,
    id: string,
  ) => { agentName: string; onConflict: string | undefined; sealed: Buffer } | undefined;
  /** What the owner has decided about an agent and a service, as it was sent. */
  connectorPolicy?: (sn: string, agent: string, service: string) => Record<string, unknown> | undefined;
  /** The bots and applications with which the cloud speaks for the device's agents. */
  hostedBindings?: (sn: string) => HostedBindings | undefined;
  /** Submissions to the store and listings there that their author has taken back, by their ids. */
  takenBack?: () => ReadonlySet<string>;
  /** A connection that somebody has set up, and what becomes of a change to it. Undefined when the cloud refuses. */
  ownConnection?: (subject: string, id: string) => Record<string, unknown> | undefined;
  saveOwnConnection?: (
    subject: string,
    payload: Record<string, unknown>,
    target: { id: string | undefined; key: string | undefined },
  ) => Record<string, unknown> | undefined;
};

export type DeviceOptions = {
  world: World;
  cloud: CloudForDevices;
  sn: string;
  name: string;
  /** A loopback address of its own, so that every device has the true ports. */
  host: string;
  peerId?: string;
  /** It isn't on the user's network, so it answers nobody who looks for devices there. */
  isFar?: boolean;
  /** The name at which it is reached from anywhere. */
  publicName?: string;
  /** The same device as one that has run elsewhere, by its `identity`; without it, another one. */
  identity?: string;
  scenario?: Scenario;
  /** In which language everything is that lies on it at first; English unless it is said. */
  language?: "en" | "zh";
  /** False for an older one, which shows its apps to everybody who can reach it. */
  clientAccess?: boolean;
  /** Its owner has never talked with it. */
  isNew?: boolean;
  /** How many meetings lie on it at first; none unless it is said. */
  meetings?: number;
  /** Whether its agents do some tasks by themselves from the start. */
  schedules?: boolean;
  /** Whether they answer on messengers from the start. */
  messengers?: boolean;
  /** 0: no timers at all, only holds. 1: the times of the script. */
  pace?: 0 | 1;
  /** The folder that holds the device's files. */
  files?: string;
  /** So many pictures lie on it that are only drawn when somebody looks at them. */
  pictures?: Amount;
  /** What the device knew beyond its scenario when an earlier run ended. */
  memory?: DeviceMemory;
  /** Told whenever there is something new to remember; `memory` gives it as it then stands. */
  onChange?: (memory: () => DeviceMemory) => void;
};

export type BesideApp = {
  /** The versions that it ran one after the other since the device was new, by their numbers. */
  readonly ran: readonly number[];
  /** An agent changes it. */
  publish: (note: string) => void;
  /** Begins a run of a task, or ends it. */
  turnTask: (id: string, error?: string) => void;
  /** The device puts its conversation away by itself. */
  rotate: (reason: string) => void;
};

/** A running device, as the home and its control address steer it. */
export type SimulatedDevice = {
  readonly sn: string;
  readonly name: string;
  readonly host: string;
  readonly port: number;
  /** The folder of this computer that holds the device's files. */
  readonly files: string | undefined;
  /** With what it proves who it is, and the half of it that the cloud hands out. */
  readonly identity: string;
  readonly identityKey: string;
  /** Loopback ports of the ways that don't lead over the LAN: tunnels to the two services, and the cloud relay. */
  readonly tunnel: { api: number; firmware: number };
  readonly relay: number;
  /** False shuts the LAN listener; tunnel and relay keep working. */
  lan: boolean;
  /** Settles when the LAN listener is as it was last asked to be. */
  settled: () => Promise<void>;
  /** What it runs on, and what is offered to it. */
  readonly firmware: FirmwareService;
  /** Cameras, printers and other hardware around it. */
  readonly things: Things;
  /** What its cameras see and keep. */
  readonly watching: Watching;
  /** It couldn't make anything of this file, in one of the ways in which it works on files by itself. */
  failProcessing: (way: string, path: string) => void;
  /** Whoever stands beside it can pull its plug. */
  readonly power: Power;
  /** Settles when it has nothing more to do for its snapshots. */
  quiet: () => Promise<void>;
  services: "starting" | "up" | "draining";
  /** "upgrading" while it installs its firmware; its other services go down by themselves meanwhile. */
  upgrade: "idle" | "upgrading";
  /** So many more bytes can be uploaded before its disk is full. */
  room: number;
  contractVersion: number;
  /** Whether the gateway also serves the device's endpoints below "/bridge". */
  bridge: boolean;
  /** Addresses that its app of bad intent tries to reach. */
  appTargets: readonly string[];
  /** An app, or a guest through it, wants to do something in the owner's name. Answers the question's id. */
  askToAct: (asked: AskedAction) => string;
  /** What apps have really done in the owner's name, as "app action". */
  readonly acted: readonly string[];
  /** What happens beside an app without the client that is tested. */
  besideApp: (name: string) => BesideApp;
  /** What it doesn't have beside its apps, as an older one. */
  readonly lacksBeside: Set<BesidePart>;
  /** What goes wrong with the next app that comes from the store: one of the device's codes. */
  storeFault: string;
  /** What its agents are and know, and how it behaves while one is made or deleted. */
  readonly agentHomes: AgentHomes;
  /** The logs of clients, and what went to support with them. */
  readonly logs: ReturnType<typeof logsOf>;
  /** The tasks that its agents do at their time, and how the device differs from one of today. */
  /** What it knows of its first talk with its owner, and how it leads that. */
  readonly guide: ReturnType<typeof guideOf>;
  readonly schedules: ScheduleStore;
  /** The owner's computer, as the device's agents reach it. */
  readonly computer: PcNodes;
  /** A site that only the owner's computer reaches. */
  librarySite: () => Promise<string>;
  /** On which messengers its agents answer. */
  readonly messengers: Messengers;
  /** Those of them that the cloud holds. */
  readonly hostedChannels: HostedChannels;
  /** How agents get to read what their owner has at a messenger. */
  readonly dataAccess: DataAccess;
  /** Messengers that are being set up by a scan. */
  readonly onboarding: Onboarding;
  /** A turn that the device starts by itself. False when it doesn't know the session. */
  startTurn: (session: string, steps: Step[]) => boolean;
  /** A message that another client or a scheduled task wrote. False when the device doesn't know the session. */
  append: (session: string, message: Pick<HistoryRow, "role" | "content">) => boolean;
  /** Begins a new transcript. False while a turn runs. */
  clear: (session: string) => boolean;
  drop: (what: Drop) => void;
  /** What somebody does with a disk who stands at the device. False when there is none of that name. */
  disk: (how: DiskChange, name: string) => Promise<boolean>;
  /** As when it is unbound: every token that it has given out is worthless. */
  forgetOwner: () => void;
  /** The next request to this address ("METHOD /path") meets the fault, once. The result takes it back. */
  fail: (request: string, fault: DeviceFault) => () => void;
  close: () => Promise<void>;
};
