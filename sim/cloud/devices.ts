import { randomUUID } from "node:crypto";
import { canonicalSn } from "#shared/device-serial.ts";
import type { CloudDeviceRecord } from "#shared/cloud-protocol.ts";
import { PEER_DIRECTORY_PATH } from "#shared/cloud-protocol.ts";
import { filledText, flag, optional, record, text } from "#shared/readers.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import { noBody } from "../http/routes.ts";
import { gatewayEnvelope, peerDirectoryEnvelope, Refusal } from "./envelopes.ts";
import { anyone, family, signedDeviceBearer } from "./families.ts";
import type { Account, Binding, CloudState } from "./state.ts";

const BIND_TOKEN_LIFE_S = 300;

/** What a device has told the cloud about itself. */
export type KnownDevice = {
  sn: string;
  name?: string;
  model?: string;
  lanIp?: string;
  port?: number;
  peerId?: string;
  identityKey?: string;
  agents?: number;
};

/** The devices that this cloud knows and whose they are. Times are seconds since 1970. */
export class Devices {
  readonly #state: CloudState;
  readonly #now: () => number;
  readonly #known = new Map<string, KnownDevice>();
  readonly #bindTokens = new BoundedMap<string, { sn: string; expiresAt: number }>(1000);

  constructor(state: CloudState, now: () => number) {
    this.#state = state;
    this.#now = now;
  }

  /** A device reports itself; what it had reported before is replaced, but for its key, which it has for life. */
  report(device: KnownDevice): void {
    const identityKey = device.identityKey ?? this.#known.get(device.sn)?.identityKey;
    this.#known.set(device.sn, { ...device, ...(identityKey && { identityKey }) });
  }

  known = (sn: string): KnownDevice | undefined => this.#known.get(sn);

  peerId(sn: string): string | undefined {
    return this.#known.get(sn)?.peerId;
  }

  bind(owner: Account, sn: string): Binding {
    const known = this.bindingOf(sn);
    if (known && known.owner !== owner.id) throw new Refusal("conflict", "DEVICE_ALREADY_BOUND");
    if (known) return known;
    const boundAt = new Date(this.#now() * 1000).toISOString();
    const binding: Binding = { id: `bnd_${randomUUID()}`, owner: owner.id, sn, boundAt };
    this.#state.bindings.push(binding);
    return binding;
  }

  bindingOf(sn: string): Binding | undefined {
    return this.#state.bindings.find((binding) => binding.sn === sn);
  }

  ownedBy(account: Account): Binding[] {
    return this.#state.bindings.filter(({ owner }) => owner === account.id);
  }

  /** The account's binding with this id or, for the tunnel, of this device. */
  require(account: Account, key: "id" | "sn", value: string): Binding {
    const binding = this.ownedBy(account).find((owned) => owned[key] === value);
    if (!binding) throw new Refusal("not_found", "BINDING_NOT_FOUND");
    return binding;
  }

  unbind(binding: Binding): void {
    this.#state.bindings = this.#state.bindings.filter((kept) => kept !== binding);
  }

  acceptBindToken(token: string, sn: string): void {
    this.#bindTokens.set(token, { sn, expiresAt: this.#now() + BIND_TOKEN_LIFE_S });
  }

  redeemBindToken(token: string): string {
    const found = this.#bindTokens.get(token);
    this.#bindTokens.delete(token);
    if (!found || found.expiresAt <= this.#now()) throw new Refusal("bad_request", "DEVICE_TOKEN_INVALID");
    return found.sn;
  }

  /** What the device lacks stays absent. */
  record({ id, sn, name, boundAt }: Binding): CloudDeviceRecord {
    const device: KnownDevice = this.#known.get(sn) ?? { sn };
    const deviceName = name ?? device.name;
    const updated_at = new Date(this.#now() * 1000).toISOString();
    return {
      id,
      deviceSn: sn,
      ...(deviceName && { deviceName }),
      boundAt,
      ...(device.model && { deviceModel: device.model }),
      ...(device.lanIp && { lan_ip: device.lanIp }),
      ...(device.port && { local_server_port: device.port }),
      ...(device.peerId && { peer_id: device.peerId }),
      ...(device.identityKey && { identity_key: device.identityKey }),
      basic_snapshot: {
        device_sn: sn,
        ...(deviceName && { device_name: deviceName }),
        ...(device.model && { model_name: device.model }),
        updated_at,
      },
      runtime_snapshot: {
        device: { device_sn: sn },
        runtime: { cpu_usage_percent: 7, memory_usage_percent: 31 },
        ...(device.agents !== undefined && { agents: { count: device.agents } }),
        updated_at,
      },
    };
  }
}

const path = "/api/vorn/v1/devices";

export const deviceBindings = family(signedDeviceBearer, gatewayEnvelope, (route) => [
  route("GET", path, noBody, (_asked, { cloud, account }) => {
    const items = cloud.devices.ownedBy(account).map((binding) => cloud.devices.record(binding));
    return { items, total: items.length };
  }),
  route("POST", path, record({ device_token: filledText(8192) }), ({ body }, { cloud, account }) =>
    cloud.devices.record(cloud.devices.bind(account, cloud.devices.redeemBindToken(body.device_token))),
  ),
  route("GET", `${path}/:id`, noBody, ({ params }, { cloud, account }) => ({
    device: cloud.devices.record(cloud.devices.require(account, "id", params.id)),
  })),
  route(
    "PATCH",
    `${path}/:id/name`,
    record({ deviceName: filledText(200), onlyIfEmpty: optional(flag) }),
    ({ params, body }, { cloud, account }) => {
      const binding = cloud.devices.require(account, "id", params.id);
      if (!body.onlyIfEmpty || !cloud.devices.record(binding).deviceName) binding.name = body.deviceName.trim();
      return cloud.devices.record(binding);
    },
  ),
  route("DELETE", `${path}/:id`, noBody, ({ params }, { cloud, account }) => {
    cloud.devices.unbind(cloud.devices.require(account, "id", params.id));
    return {};
  }),
  route("GET", `${path}/:sn/tunnel`, noBody, ({ params }, { cloud, account }) => {
    const { sn } = cloud.devices.require(account, "sn", params.sn);
    return { enabled: true, ...tunnelOf(sn) };
  }),
  route("POST", `${path}/:sn/tunnel/token`, record({}), ({ params }, { cloud, account }) => {
    const { sn } = cloud.devices.require(account, "sn", params.sn);
    return { token: `tun_${randomUUID()}`, ...tunnelOf(sn) };
  }),
]);

const tunnelOf = (sn: string) => {
  const slug = sn.toLowerCase();
  return { slug, base_url: `https://${slug}.tunnel.sim-cloud.example` };
};

export const peerDirectory = family(anyone, peerDirectoryEnvelope, (route) => [
  route(
    "POST",
    PEER_DIRECTORY_PATH,
    record({ sn: text(200) }),
    ({ body }, { cloud }) => cloud.devices.peerId(canonicalSn(body.sn) ?? "") ?? "",
  ),
]);
