import { expect, test } from "vitest";
import type { DeviceBinding } from "#src/services/devices/index.ts";
import { mergeConnectionFallbacks, orderInitialBindings, withLanHint } from "./binding-hints.ts";

const binding = (more: Partial<DeviceBinding> = {}): DeviceBinding => ({
  id: "b1",
  user_id: "ann",
  device_sn: "MVT1",
  ...more,
});
const hint = { host: "10.0.0.2", port: 9091, peerId: "p", updatedAt: "" };

test.each<[string, Partial<DeviceBinding>, Partial<DeviceBinding>]>([
  ["nothing is known", {}, { lan_ip: "10.0.0.2", local_server_port: 9091, peer_id: "p" }],
  [
    "the list knows better",
    { lan_ip: "10.0.0.9", peer_id: "q" },
    { lan_ip: "10.0.0.9", local_server_port: 9091, peer_id: "q" },
  ],
  ["the list says that it is nowhere", { lan_ip: "" }, { lan_ip: "" }],
  ["it runs in the cloud", { device_kind: "cloud_host" }, { device_kind: "cloud_host" }],
])("where a device was before counts when %s", (_, known, expected) => {
  expect(withLanHint(binding(known), hint)).toEqual(binding(expected));
});

test("an address that is absent is filled in, one that was given as empty isn't", () => {
  const cached = binding({ lan_ip: "10.0.0.2", cloud_port: 7 });
  expect(mergeConnectionFallbacks(binding({ peer_id: "" }), cached)).toEqual(
    binding({ peer_id: "", lan_ip: "10.0.0.2", cloud_port: 7 }),
  );
  expect(mergeConnectionFallbacks(binding(), binding({ cloud_port: 7 }))).toEqual(binding());
});

test("the device that was chosen last is tried first", () => {
  const devices = ["A", "B", "C", "D"].map((device_sn) => binding({ device_sn }));
  const order = (preferred: string | null) => orderInitialBindings(devices, preferred).map((one) => one.device_sn);
  expect([order("c"), order("gone"), order(null)].map((serials) => serials.join(""))).toEqual(["CABD", "ABCD", "ABCD"]);
});
