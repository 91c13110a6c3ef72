import { port } from "#shared/device-route.ts";
import { snMatches } from "#shared/device-serial.ts";
import { finite, isRecord, list, plainRecord, type Reader } from "#shared/readers.ts";
import { sizeText } from "#src/utils/size-text.ts";

/** What a device says of itself, as the cloud last heard it. */
export type DeviceBasicSnapshot = {
  device_sn: string;
  device_name?: string;
  model_name?: string;
  model_code?: string;
  updated_at?: string;
};

export type DeviceRuntimeSnapshot = {
  device: DeviceBasicSnapshot;
  runtime?: { cpu_usage_percent?: number; memory_usage_percent?: number };
  agents?: { count: number };
  updated_at?: string;
};

/** One device of the account. What the cloud doesn't know of it is absent, never empty. */
export type DeviceBinding = {
  /** Unbinding goes by it. Empty where the cloud doesn't tell it: the device is bound nevertheless. */
  id: string;
  device_sn: string;
  /** The account's subject. */
  user_id: string;
  device_name?: string;
  created_at?: string;
  updated_at?: string;
  lan_ip?: string;
  local_server_port?: number;
  peer_id?: string;
  cloud_host?: string;
  cloud_port?: number;
  /** With which the device proves who it is. */
  identity_key?: string;
  device_info_updated_at?: string;
  iot_peer_updated_at?: string;
  device_model?: string;
  basic_snapshot?: DeviceBasicSnapshot;
  runtime_snapshot?: DeviceRuntimeSnapshot;
  /** How much a rented device can hold. */
  storage_gb?: number;
  /** A device that the account rents in the cloud. */
  device_kind?: "cloud_host";
};

const filled =
  (cap = 1024): Reader<string> =>
  (value) => {
    const text = typeof value === "string" ? value.trim() : "";
    return text && text.length <= cap ? text : undefined;
  };
const upTo =
  (most: number): Reader<number> =>
  (value) => {
    const number = finite(value);
    return number !== undefined && number >= 0 && number <= most ? number : undefined;
  };

type Fields = Record<string, unknown>;

const otherSpelling = (name: string) =>
  name.includes("_")
    ? name.replace(/_./g, (letter) => letter.charAt(1).toUpperCase())
    : name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

/** The first usable value of a field. The cloud spells names in two ways; the given one counts first. */
const field = <T>(name: string, reader: Reader<T>, ...records: Fields[]): T | undefined => {
  for (const record of records) {
    const value = reader(record[name]) ?? reader(record[otherSpelling(name)]);
    if (value !== undefined) return value;
  }
  return undefined;
};

type Present<T> = { [Name in keyof T]?: NonNullable<T[Name]> };

const withoutAbsent = <T extends Fields>(fields: T): Present<T> =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Present<T>;

const recordField = (record: Fields, name: string) => field<Fields>(name, plainRecord, record);

/** One row of the cloud's list; undefined when it names no device. */
export function normalizeVornDevice(row: unknown, ownerId: string): DeviceBinding | undefined {
  if (!isRecord(row)) return undefined;
  const id = field("id", filled(), row) ?? "";
  const device_sn = field("deviceSn", filled(128), row);
  if (!device_sn) return undefined;
  const seen = recordField(row, "presence_snapshot") ?? {};
  // A snapshot of another device says nothing about this one.
  const presence = field("deviceSn", filled(128), seen) === device_sn ? seen : {};
  const boundAt = field("boundAt", filled(64), row);
  return {
    id,
    device_sn,
    user_id: ownerId,
    ...withoutAbsent({
      device_name: field("deviceName", filled(), row),
      created_at: boundAt,
      updated_at: boundAt,
      lan_ip: field("lan_ip", filled(253), row, presence),
      local_server_port: field("local_server_port", port, row),
      peer_id: field("peer_id", filled(256), row, presence),
      cloud_host: field("cloud_host", filled(253), row, presence),
      cloud_port: field("cloud_port", port, row, presence),
      identity_key: field("identity_key", filled(128), row),
      device_info_updated_at: field("device_info_updated_at", filled(64), row, presence),
      iot_peer_updated_at: field("iot_peer_updated_at", filled(64), row, presence),
      device_model: field("deviceModel", filled(), row),
      basic_snapshot: normalizeBasicSnapshot(device_sn, recordField(row, "basic_snapshot")),
      runtime_snapshot: normalizeRuntimeSnapshot(device_sn, recordField(row, "runtime_snapshot")),
    }),
  };
}

export function normalizeBasicSnapshot(serial: string, value: unknown): DeviceBasicSnapshot | undefined {
  if (!isRecord(value) || field("deviceSn", filled(128), value) !== serial) return undefined;
  return {
    device_sn: serial,
    ...withoutAbsent({
      device_name: field("deviceName", filled(), value),
      model_name: field("modelName", filled(), value),
      model_code: field("modelCode", filled(), value),
      updated_at: field("updated_at", filled(64), value),
    }),
  };
}

export function normalizeRuntimeSnapshot(serial: string, value: unknown): DeviceRuntimeSnapshot | undefined {
  const device = isRecord(value) ? normalizeBasicSnapshot(serial, value["device"]) : undefined;
  if (!device || !isRecord(value)) return undefined;
  const load = recordField(value, "runtime") ?? {};
  const runtime = withoutAbsent({
    cpu_usage_percent: field("cpu_usage_percent", upTo(100), load),
    memory_usage_percent: field("memory_usage_percent", upTo(100), load),
  });
  const agents = field("count", upTo(10_000), recordField(value, "agents") ?? {});
  return {
    device,
    ...withoutAbsent({
      runtime: Object.keys(runtime).length ? runtime : undefined,
      agents: agents === undefined ? undefined : { count: Math.floor(agents) },
      updated_at: field("updated_at", filled(64), value),
    }),
  };
}

export const bindingList = (ownerId: string): Reader<DeviceBinding[]> =>
  list((row) => normalizeVornDevice(row, ownerId));

/** A binding as this computer kept it. */
export const keptBinding: Reader<DeviceBinding> = (value) => {
  if (!isRecord(value) || typeof value["user_id"] !== "string") return undefined;
  const binding = normalizeVornDevice(value, value["user_id"]);
  return binding && { ...binding, ...(value["device_kind"] === "cloud_host" && { device_kind: "cloud_host" }) };
};

/** The device of that serial number, however it is spelled. */
export const bindingOf = (
  bindings: readonly DeviceBinding[],
  deviceSn: string | null | undefined,
): DeviceBinding | undefined => bindings.find(({ device_sn }) => snMatches(device_sn, deviceSn));

/** What the user calls the device; undefined when it has no name. A snapshot of another device never names it. */
export function deviceBindingName({ device_sn, device_name, ...snapshots }: DeviceBinding): string | undefined {
  const own = [snapshots.basic_snapshot, snapshots.runtime_snapshot?.device].filter(
    (snapshot) => snapshot?.device_sn === device_sn,
  );
  return [device_name, ...own.map((snapshot) => snapshot?.device_name)].find((name) => name?.trim())?.trim();
}

/** Its name, with what tells it from others of the same name. */
export function tellingDeviceName(binding: DeviceBinding, devices: readonly DeviceBinding[]): string | undefined {
  const name = deviceBindingName(binding);
  const { device_sn: sn, storage_gb: storage } = binding;
  const others = devices.filter((one) => one.device_sn !== sn && deviceBindingName(one) === name);
  if (!name || !others.length) return name;
  const isTelling = storage !== undefined && others.every((one) => one.storage_gb !== storage);
  // Where the size isn't enough, the end of the serial number is.
  const marks = [storage !== undefined && sizeText(storage, 0, "GB"), !isTelling && `…${sn.slice(-4)}`];
  return `${name} (${marks.filter(Boolean).join(", ")})`;
}
