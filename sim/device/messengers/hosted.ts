import type { CleanupTarget } from "../../cloud/hosted-messengers.ts";
import type { Device } from "../device.ts";
import { type Channel, messengersOf } from "./store.ts";
import { rememberedFor } from "../remembered.ts";

/** What the user may still do here with the makers' own bots. */
export type HostedTraits = {
  /** Why the makers' bots can't be used now, by messenger. */
  unavailable: Map<string, string>;
  /** An older device can't let go at the cloud before it deletes. */
  lacksCleanup: boolean;
};

/** The channels that the cloud holds for this device's agents. */
export class HostedChannels {
  readonly #device: Device;
  /** Those that the device has taken over. It asks no cloud about others. */
  readonly handedOver = new Set<string>();
  readonly traits: HostedTraits;

  constructor(device: Device) {
    this.#device = device;
    this.traits = { unavailable: new Map(), lacksCleanup: !device.clientAccess };
  }

  get #bindings() {
    return this.#device.cloud.hostedBindings?.(this.#device.sn);
  }

  takeOver(bindingId: string): boolean {
    const binding = this.#bindings?.find(this.#device.sn, { binding_id: bindingId });
    if (binding) this.handedOver.add(bindingId);
    this.refresh();
    return binding !== undefined;
  }

  /** Makes channels of what has been allowed meanwhile. */
  refresh(): void {
    const messengers = messengersOf(this.#device);
    for (const id of this.handedOver) {
      const binding = this.#bindings?.find(this.#device.sn, { binding_id: id });
      if (binding?.status !== "connected" || this.#channelOf(id)) continue;
      const before = messengers.channels.find(
        ({ kind, agent_id, mode }) => kind === binding.kind && agent_id === binding.agent_id && mode === "hosted",
      );
      if (binding.telegram_rebind_v1 && before) {
        const old = this.#bindings?.find(this.#device.sn, { binding_id: String(before["hosted_binding_id"]) });
        if (old) old.status = "disconnected";
        messengers.change(before, { hosted_binding_id: id, config_generation: before.config_generation + 1 });
        messengers.takeKey(before.id, "valid");
        continue;
      }
      messengers.add({
        kind: binding.kind,
        agent_id: binding.agent_id,
        name: binding.bot_name ?? binding.agent_name,
        mode: "hosted",
        has_secret: false,
        hosted_binding_id: id,
        hosted_binding_version: 1,
        lifecycle_code: "active",
        ...(binding.mode !== "managed_byo" && { setup_protocol: "official_v1" }),
        ...(binding.kind === "slack" && { app_id: `A${id.slice(0, 8)}`, team_id: "T0HOME" }),
      });
    }
  }

  #channelOf = (bindingId: string): Channel | undefined =>
    messengersOf(this.#device).channels.find(({ hosted_binding_id: id }) => id === bindingId);

  /** What the cloud has to let go of. A request that never came here may still be on its way there. */
  targets(asked: {
    agent_id?: string | undefined;
    kind?: string | undefined;
    binding_id?: string | undefined;
    channel_id?: number | undefined;
    client_request_id?: string | undefined;
  }): Record<string, unknown>[] {
    const { sn } = this.#device;
    const { agent_id = "main", kind, binding_id, channel_id, client_request_id } = asked;
    type Shown = { binding_id: string; kind: string; agent_id: string; agent_incarnation?: string | undefined };
    const shown = (binding: Shown, version = 1) => ({
      kind: binding.kind,
      setup_protocol: binding.kind === "slack" ? "" : "official_v1",
      binding_mode: "shared",
      binding_id: binding.binding_id,
      binding_version: version,
      agent_id: binding.agent_id,
      agent_incarnation: binding.agent_incarnation ?? "",
      device_sn: sn,
      ...(channel_id !== undefined && { channel_id }),
      ...(client_request_id && { client_request_id }),
    });
    if (channel_id !== undefined) {
      const channel = messengersOf(this.#device).find(channel_id);
      return channel ? [shown({ ...channel, binding_id: String(channel["hosted_binding_id"]) })] : [];
    }
    if (!binding_id && !client_request_id) {
      const all = this.#bindings?.made ?? [];
      const standing = all.filter(
        (one) => one.device_sn === sn && one.agent_id === agent_id && (kind === undefined || one.kind === kind),
      );
      return standing.filter(({ status }) => status !== "disconnected").map((one) => shown(one));
    }
    const known = this.#bindings?.find(sn, { binding_id, client_request_id });
    if (known) return [shown(known)];
    const unknown = { binding_id: binding_id ?? `none-${client_request_id ?? ""}`, kind: kind ?? "telegram", agent_id };
    return [shown(unknown, 0)];
  }

  /** The cloud has let go; so does the device. */
  complete(target: CleanupTarget, result: Record<string, unknown>): Record<string, unknown> {
    const messengers = messengersOf(this.#device);
    const channel = this.#channelOf(target.binding_id);
    this.handedOver.delete(target.binding_id);
    if (channel) messengers.remove(channel);
    return (channel && messengers.outcomes.get(channel.id)) ?? result;
  }
}

export const hostedOf = rememberedFor("hosted channels", (device) => new HostedChannels(device), {
  forgets: ["traits"],
});
