import type { LucideIcon } from "lucide-react";
import type { ReactNode } from "react";
import type { HardwareConnectorDefinition } from "#src/services/hardware/catalogue.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { HardwareRequest, Place } from "../origin.ts";

/** Something that the device is asked for. */
export type HomeList<Value = unknown> = {
  name: string;
  load: (client: LocalServerClient) => Promise<Value>;
  /** It changes while somebody looks, without their doing. */
  isRestless?: true;
};

/** How the computer in front of the user stands with the device; undefined in a browser, which gives agents nothing. */
export type Here = { nodeId: string; isConnected: boolean } | undefined;

/** What a device has told so far of the things at home. */
export type Home = {
  here: Here;
  /** Undefined until the device has answered. */
  of: <Value>(list: HomeList<Value>) => Value | undefined;
  /** All lists, if none is named. */
  refresh: (...lists: readonly HomeList[]) => Promise<void>;
};

/** What the agent of the page may use; undefined until the device has said so. */
export type AgentRights = Readonly<Record<"cameras" | "printers", boolean | undefined>>;

/** What every dialog of a thing gets to know. */
export type Around = Place & {
  client: LocalServerClient;
  home: Home;
  request: HardwareRequest | undefined;
  /** Another dialog takes the place of this one. */
  onShow: (next: Opened) => void;
  onClose: () => void;
};

/** A dialog. Under another key it begins anew. */
export type Opened = { key: string; draw: (around: Around) => ReactNode };

export type ThingRow = {
  key: string;
  icon: LucideIcon;
  name: string;
  detail: string;
  /** Why it can't be used now. */
  trouble?: string | undefined;
  /** Its owner has switched it off. */
  isOff?: boolean;
  /** With which of its rights an agent may use it. */
  agentsMay?: keyof AgentRights;
  /** Nothing for what is only there to be seen. */
  opens?: Opened | { folder: string } | undefined;
  /** What can be done with it where it stands. */
  beside?: ((around: Pick<Around, "client" | "home" | "onShow">) => ReactNode) | undefined;
  /** How it looks when it has the top of the page to itself. `isCovered` while a dialog stands before it. */
  card?: ((around: Pick<Around, "client" | "agent" | "onShow"> & { isCovered: boolean }) => ReactNode) | undefined;
};

/** Something that can be added. */
export type OfferedThing = { key: string; icon: LucideIcon; name: string; detail: string; opens: Opened };

/** One kind of thing at home. The page knows nothing else of it. */
export type ThingKind = {
  lists: readonly HomeList[];
  rows?: (home: Home) => readonly ThingRow[];
  /** For an entry of what the device can be given. */
  offerFor?: (entry: HardwareConnectorDefinition, home: Home) => OfferedThing | undefined;
  /** What can be added without such an entry. */
  offer?: (home: Home) => OfferedThing | undefined;
  /** What opens by itself for a chat that has asked for such a thing. */
  askedFor?: (request: HardwareRequest, home: Home) => Opened | undefined;
};
