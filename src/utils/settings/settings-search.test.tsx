import { afterEach, expect, test } from "vitest";
import { setRegion } from "../session/index.ts";
import { safeConnectorReturnTo } from "./return-path.ts";
import { settingsScrollKey } from "./scroll-key.ts";
import {
  parseHardwareRequestedTypes,
  parseWorkspaceSearch,
  safeConnectorIdentifier,
  searchWithoutSettings,
  searchWithSettings,
} from "./search.ts";
import { getSecondaryHeader } from "./sections.ts";

afterEach(() => localStorage.clear());

const before = { conversationId: "c", notificationCenter: true, connectorReturnTo: "/workspace", imConnect: "x" };
const page = { conversationId: "c", notificationCenter: true };

test.each([
  ["device-memory", { deviceId: "SN1" }, { settings: "memory" }],
  ["desktop-pet", {}, { settings: "settings" }],
  ["im", { imConnect: "a", imAgent: "b" }, { settings: "im", imConnect: "a", imAgent: "b" }],
  ["credits", { imConnect: "a", creditsView: "booster" }, { settings: "credits", creditsView: "booster" }],
  ["shortcuts", { componentId: "pm-explicit-capture" }, { settings: "shortcuts", componentId: "pm-explicit-capture" }],
  ["device", { componentId: "c", deviceId: "SN1" }, { settings: "device", deviceId: "SN1" }],
  ["device-components", { componentId: "a b" }, { settings: "device-components" }],
  ["connect-device", { deviceSetup: "cloud" }, { settings: "connect-device", deviceSetup: "cloud" }],
  ["devices", { deviceSetup: "cloud" }, { settings: "devices" }],
  ["connectors", { cameraId: "c", cameraEventId: "e" }, { settings: "connectors", cameraId: "c", cameraEventId: "e" }],
] as const)("%s opened with %o", (section, extra, settings) => {
  const opened = searchWithSettings(before, section, extra);
  expect([opened, searchWithoutSettings(opened)]).toEqual([{ ...page, ...settings }, page]);
});

test("an address keeps only what can be used", () => {
  expect(
    parseWorkspaceSearch({ settings: "desktop-pet", deviceId: 7, connectorReturnTo: "/workspace/%zz", other: "x" }),
  ).toEqual({ settings: "settings" });
  expect(parseWorkspaceSearch({ settings: "toString", notificationCenter: true })).toEqual({
    notificationCenter: true,
  });
});

test.each([
  [" /workspace/chat/main?conversationId=c ", "/workspace/chat/main?conversationId=c"],
  ["/workspace", "/workspace"],
  ["/workspaces", undefined],
  ["/workspace?a=1", undefined],
  ["/workspace/connectors/", undefined],
  ["/workspace/%63onnectors/x", undefined],
  ["/workspace/a/%2e%2e/b", undefined],
  ["/workspace/a%5cb", undefined],
  ["/workspace/chat?a=1&settings=im", undefined],
  ["/workspace/chat#a", undefined],
  ["/workspace/%", undefined],
  [`/workspace/${"a".repeat(2048)}`, undefined],
])("closing may lead to %s: %s", (address, allowed) => expect(safeConnectorReturnTo(address)).toBe(allowed));

test.each([
  [" a, b ,a", ["a", "b"]],
  ["a,", []],
  ["a,b,c,d,e,f,g,h,i", []],
  ["a,b c", []],
  [5, []],
])("requested kinds in %o", (value, kinds) => expect(parseHardwareRequestedTypes(value)).toEqual(kinds));

test("identifiers have at most 512 characters", () => {
  const [longest, tooLong] = ["x".repeat(512), "x".repeat(513)];
  expect([longest, tooLong, " ", "a\nb"].map(safeConnectorIdentifier)).toEqual([longest, ...Array(3).fill(undefined)]);
});

test.each([
  ["nowhere", {}, undefined],
  ["credits", { creditsView: "main" }, undefined],
  ["credits", { creditsView: "manage" }, "credits.manageTitle < credits"],
  ["device-storage-category", { storageCategory: "music" }, "deviceStorageCategory.title < device-storage"],
  ["device-name", { deviceId: "SN1" }, 'deviceName.title < device {"deviceId":"SN1"}'],
  ["connect-device", { deviceSetup: "code" }, 'cloudPurchase.open < connect-device {"deviceSetup":"cloud"} replace'],
  ["connect-device", { deviceSetup: "tolv" }, "connect.downloadApp < connect-device replace"],
  ["connect-device", { deviceSetup: "cloud" }, "cloudPurchase.open < devices replace"],
  ["connect-device", {}, "connect.bindNew < devices"],
])("the header of %s with %o", (section, extra, expected) => {
  setRegion("CN");
  const header = getSecondaryHeader(section, extra, false);
  const parts = header && [
    `${header.titleKey} < ${header.fallback}`,
    header.extra && JSON.stringify(header.extra),
    header.replace && "replace",
  ];
  expect(parts?.filter(Boolean).join(" ")).toBe(expected);
});

test("a page's place is remembered by what makes it another page", () => {
  expect([
    settingsScrollKey("credits"),
    settingsScrollKey("connect-device"),
    settingsScrollKey("device-storage-category", "SN1", "image"),
    settingsScrollKey("devices", "SN1"),
    settingsScrollKey("device-memory"),
  ]).toEqual([
    "credits:::main:",
    "connect-device:::::choice",
    "device-storage-category:SN1:image::",
    "devices::::",
    "memory::::",
  ]);
});
