import type { BoundedMap } from "#shared/bounded-map.ts";
import type { Scope } from "#shared/scope.ts";
import type { CloudForDevices } from "../device-and-cloud.ts";
import type { Faults } from "../http/faults.ts";
import { type Route, routesOf } from "../http/routes.ts";
import type { Reply } from "../http/serve.ts";
import type { JournalEntry } from "../journal.ts";
import type { World } from "../world.ts";
import type { ChatSession, ChatState } from "./chat/state.ts";
import type { Step } from "./scenario/steps.ts";
import type { DeviceFault } from "./faults.ts";
import type { DeviceFiles } from "./files/device-files.ts";
import type { Power } from "./power.ts";

/** How a request came: over the local network, through a tunnel, or relayed by the cloud. */
export type Way = Exclude<JournalEntry["route"], "cloud">;

/** A device at work, as its endpoints see it. */
export type Device = {
  world: World;
  cloud: CloudForDevices;
  sn: string;
  name: string;
  host: string;
  port: number;
  scope: Scope;
  /** 0: scripts never wait for time, only at holds. */
  pace: 0 | 1;
  power: Power;
  /** When it has started. */
  upSince: number;
  services: "starting" | "up" | "draining";
  /** What the service that installs firmware does. */
  upgrade: "idle" | "upgrading";
  contractVersion: number;
  /** Whether the gateway also serves the endpoints below "/bridge". */
  bridge: boolean;
  /** Whether browsers need a ticket to see an app. Older devices show them to everybody who can reach them. */
  clientAccess: boolean;
  /** So many meetings lie on it at first. */
  meetings: number;
  /** Whether its agents do some tasks by themselves from the start. */
  schedules: boolean;
  /** Whether its agents answer on messengers from the start. */
  messengers: boolean;
  files: DeviceFiles;
  /** So many more bytes fit on its disk. */
  room: number;
  faults: Faults<DeviceFault>;
  /** Answers by idempotency key. */
  answered: BoundedMap<string, { at: number; reply: Promise<Reply> }>;
  chat: ChatState;
  /** What its endpoints had to remember when it was switched off, and what they have now, by its name. */
  remembered: { before: Readonly<Record<string, unknown>>; now: Map<string, () => unknown> };
  /** What its agents say without a script: to a question, and about a task of their own. */
  answers: {
    to: (asked: { text: string; attached: string[]; agentId: string; session: ChatSession }) => Promise<Step[]>;
    workOn: (agentId: string, prompt: string) => Promise<Step[]>;
  };
  /** In which language its first contents are. */
  language: "en" | "zh";
  /** When it was new. What lay on it at first has its times from then. */
  born: number;
  /** Called when the device holds something new that it should remember. */
  onChange: () => void;
};

/** Makes an entry of an endpoint table: address, body reader, answer. */
export const endpoint = routesOf<Device>();
export type Endpoint = Route<Device>;

/** State that one family of endpoints keeps for each device, until that stops; `rememberedFor` keeps it for longer. */
export function keptFor<T>(make: (device: Device) => T): (device: Device) => T {
  const kept = new WeakMap<Device, T>();
  return (device) => {
    let state = kept.get(device);
    if (state === undefined) {
      state = make(device);
      kept.set(device, state);
    }
    return state;
  };
}
