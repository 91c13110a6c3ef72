import { expect, test } from "vitest";
import {
  CONNECTOR_ENROLLMENT_INTENT_FENCE,
  HARDWARE_CAMERA_INTENT_FENCE,
  HARDWARE_ENROLLMENT_INTENT_FENCE,
} from "#shared/chat-wire.ts";
import {
  enrollmentIntents,
  normalizePrivateDiscoveryCIDR,
  parseConnectorEnrollmentIntent,
  parseHardwareEnrollmentIntentCompat,
} from "./enrollment-intents.ts";

test.each([
  ["192.168.1.77", "192.168.1.0/24"],
  ["10.1.2.3/30", "10.1.2.0/30"],
  ["172.31.255.255/29", "172.31.255.248/29"],
  [" 192.168.001.010 ", "192.168.1.0/24"],
  ["172.32.0.0/24", undefined],
  ["192.168.1.0/23", undefined],
  ["10.0.0.0/31", undefined],
  ["8.8.8.0/24", undefined],
  ["192.168.1.256", undefined],
  [`192.168.1.1${" ".repeat(30)}`, undefined],
])("the network %s is %s", (given, network) => expect(normalizePrivateDiscoveryCIDR(given)).toBe(network));

const reply = (fence: string, block: object) => `Look:\n\n\`\`\`${fence}\n${JSON.stringify(block)}\n\`\`\`\n\nThere.`;
const hardware = {
  schema_version: "1",
  kind: "hardware",
  discovery_requested: true,
  requested_types: ["camera", "camera"],
};

test.each<[what: string, change: object, read: object | undefined]>([
  ["a camera", {}, { kind: "hardware", requestedTypes: ["camera"] }],
  ["one in this network", { network_scope: { mode: "current" } }, { networkMode: "current" }],
  ["one in two networks", { network_scope: { mode: "current", cidr: "10.0.0.0" } }, undefined],
  ["a printer in a network", { requested_types: ["printer3d"], network_scope: { mode: "current" } }, undefined],
  ["one with a password", { password: "x" }, undefined],
  ["nothing", { requested_types: [] }, undefined],
])("an agent that asks for %s", (_, change, read) => {
  const intent = parseHardwareEnrollmentIntentCompat(
    reply(HARDWARE_ENROLLMENT_INTENT_FENCE, { ...hardware, ...change }),
  );
  if (read) expect(intent).toMatchObject(read);
  else expect(intent).toBeUndefined();
});

test("older agents ask for cameras alone", () => {
  const ask = (version: unknown) =>
    parseHardwareEnrollmentIntentCompat(
      reply(HARDWARE_CAMERA_INTENT_FENCE, { version, kind: "camera", discovery_requested: true }),
    );
  expect([ask(1), ask("1")]).toEqual([{ kind: "hardware", requestedTypes: ["camera"] }, undefined]);
});

test("several things are asked for at once, each counted once, or none", () => {
  const items = [
    { resource_kind: "printer3d" },
    { resource_kind: "protocol_endpoint", adapter_id: "mqtt", purpose: "read" },
    { resource_kind: "protocol_endpoint", adapter_id: "mqtt" },
  ];
  const ask = (given: object[]) =>
    parseConnectorEnrollmentIntent(
      reply(CONNECTOR_ENROLLMENT_INTENT_FENCE, {
        schema_version: "2",
        kind: "connector_enrollment",
        setup_requested: true,
        items: given,
      }),
    )?.items;
  expect(ask(items)).toEqual([
    { resourceKind: "printer3d" },
    { resourceKind: "protocol_endpoint", adapterId: "mqtt", purpose: "read" },
  ]);
  expect([ask([...items, { resource_kind: "camera", host: "10.0.0.1" }]), ask(Array(9).fill(items[0]))]).toEqual([
    undefined,
    undefined,
  ]);
});

test("each thing that a reply asks for is there once, and what can't be read is known", () => {
  const camera = reply(HARDWARE_ENROLLMENT_INTENT_FENCE, hardware);
  const printer = reply(HARDWARE_ENROLLMENT_INTENT_FENCE, { ...hardware, requested_types: ["printer3d"] });
  const broken = reply(HARDWARE_ENROLLMENT_INTENT_FENCE, { ...hardware, password: "x" });
  const [first, second] = [["camera"], ["printer3d"]].map((requestedTypes) => ({ kind: "hardware", requestedTypes }));
  expect([camera + printer + camera, camera + broken, broken, "Nothing."].map(enrollmentIntents)).toEqual([
    { intents: [first, second], isIncomplete: false },
    { intents: [first], isIncomplete: true },
    { intents: [], isIncomplete: true },
    { intents: [], isIncomplete: false },
  ]);
});
