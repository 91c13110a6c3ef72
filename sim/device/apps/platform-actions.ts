import { randomUUID } from "node:crypto";
import type { Device } from "../device.ts";
import { rememberedFor } from "../remembered.ts";

export type Decision = "allow_once" | "always" | "deny";

/** What an app wants to do in the owner's name. */
export type AskedAction = {
  /** What is allowed once can be allowed for always, unless it is to be confirmed each time. */
  kind: "grant" | "confirm";
  app: string;
  action: string;
  params?: unknown;
  summary?: string;
  irreversible?: boolean;
  via?: "lan_guest" | "agent";
  /** How long the question stands. */
  minutes?: number;
};
type Status = "open" | "done" | "denied" | "expired" | "cancelled";
type Pending = AskedAction & { id: string; status: Status; created: number; expires: number };

type PlatformActions = {
  pending: Pending[];
  grants: { id: string; app: string; action: string; created: number }[];
  /** What was really done, in order. */
  done: { app: string; action: string; params: unknown }[];
};

export const platformActionsOf = rememberedFor("actions of apps", (): PlatformActions => ({
  pending: [],
  grants: [],
  done: [],
}));

/** Does it at once where the owner has allowed that for always; else the owner is asked. */
export function askToAct(device: Device, asked: AskedAction): Pending {
  const { pending, grants } = platformActionsOf(device);
  const created = device.world.now();
  const expires = created + (asked.minutes ?? 15) * 60_000;
  const one: Pending = { ...asked, id: randomUUID(), status: "open", created, expires };
  pending.push(one);
  const mayAlways = grants.some(({ app, action }) => app === asked.app && action === asked.action);
  if (mayAlways && canBeAlways(one)) act(device, one);
  return one;
}

const canBeAlways = ({ kind, irreversible, via }: AskedAction) =>
  kind === "grant" && !irreversible && via !== "lan_guest";

function act(device: Device, one: Pending): void {
  one.status = "done";
  platformActionsOf(device).done.push({ app: one.app, action: one.action, params: one.params ?? null });
}

export function openActions(device: Device): Pending[] {
  const { pending } = platformActionsOf(device);
  for (const one of pending) if (one.status === "open" && one.expires <= device.world.now()) one.status = "expired";
  return pending.filter(({ status }) => status === "open");
}

/** Answers why it can't be decided so. */
export function decideAction(device: Device, id: string, decision: Decision): string | undefined {
  openActions(device);
  const { pending, grants } = platformActionsOf(device);
  const one = pending.find((known) => known.id === id);
  if (!one) return "not_found";
  if (one.status !== "open") return one.status === "expired" ? "expired" : "already_decided";
  if (decision === "always" && !canBeAlways(one)) return "always_not_allowed";
  if (decision === "deny") one.status = "denied";
  else act(device, one);
  if (decision === "always")
    grants.push({ id: randomUUID(), app: one.app, action: one.action, created: device.world.now() });
  return undefined;
}
