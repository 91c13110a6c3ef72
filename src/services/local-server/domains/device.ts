import { numeric, openRecord, optional, or, type ReadBy, type Reader, text } from "#shared/readers.ts";
import { call, type CallLimits, domain } from "../device-call.ts";
import { ifTold } from "./readers.ts";

const sentInfo = openRecord({
  device_sn: optional(text(64)),
  sn: optional(text(64)),
  device_name: optional(text(400)),
  ip_address1: optional(text(64)),
  ip_address2: optional(text(64)),
});

/** The device's own word on itself; other fields come as the device sends them. Some call their number `sn`. */
const deviceInfo: Reader<ReadBy<typeof sentInfo>> = (value) => {
  const info = sentInfo(value);
  return info?.device_sn === undefined && info?.sn !== undefined ? { ...info, device_sn: info.sn } : info;
};

const open = openRecord({});
const overview = openRecord({ device: optional(deviceInfo) });
const timeSettings = openRecord({ timezone: or(text(100), "") });
/** `buckets` tells the size of each kind of data. */
const storageScan = openRecord({ status: or(text(64), ""), skipped_count: optional(numeric) });

/** The device as a machine. */
export const createDeviceDomain = domain({
  getDeviceInfo: (limits?: CallLimits) => call("GET", "/api/v1/system/device", { ...limits, reads: deviceInfo }),
  getSystemStatus: () => call("GET", "/api/v1/system/status", { reads: open }),
  getSystemOverview: (limits?: CallLimits) => call("GET", "/api/v1/system/overview", { ...limits, reads: overview }),
  getNetwork: () => call("GET", "/api/v1/system/network", { reads: open }),
  setDeviceName: (name: string, limits?: CallLimits) =>
    call("PUT", "/api/v1/system/device/name", { ...limits, body: { device_name: name.trim() } }),
  getDeviceTimeSettings: () => call("GET", "/api/v1/system/time", { reads: timeSettings }),
  setDeviceTimezone: (timezone: string) =>
    call("PUT", "/api/v1/system/time", { body: { timezone, isSynced: true, timeServer: "", timeStr: "" } }),
  triggerStorageScan: () => call("POST", "/api/v1/file/storage/scan", { reads: ifTold(storageScan) }),
  getStorageScan: () => call("GET", "/api/v1/file/storage/scan", { reads: storageScan }),
});
