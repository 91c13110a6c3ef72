import { expect, test } from "vitest";
import { cloudAddresses, cloudsForPages, gatewaySettings, misnamedGateways } from "./cloud-addresses.ts";

test("a region's services are at its gateway unless they have an address of their own", () => {
  const settings = {
    ...gatewaySettings({ CN: "http://127.0.0.1:1", Global: "https://cloud.example/base/" }),
    MORVANE_CLOUD_AI_GLOBAL: " https://ai.example ",
    MORVANE_CLOUD_API_GLOBAL: "file:///etc",
  };
  const gateway = "https://cloud.example/base";
  expect(cloudAddresses(settings, "Global")).toEqual({
    gateway,
    api: gateway,
    ai: "https://ai.example",
    connectivity: gateway,
    portal: gateway,
  });
  expect(cloudAddresses({ MORVANE_CLOUD_AI_CN: "https://ai.example" }, "CN")).toBeUndefined();
  expect(misnamedGateways(settings)).toEqual([]);
  expect(misnamedGateways(gatewaySettings({ CN: " ", Global: "cloud.example" }))).toEqual([
    "MORVANE_CLOUD_GATEWAY_GLOBAL",
  ]);
});

test("pages learn the clouds that are set, and the region of an edition that has only one", () => {
  const gateway = "https://cn.example";
  const cloud = { gateway, api: gateway, ai: gateway, connectivity: gateway, portal: gateway };
  const settings = { MORVANE_CLOUD_GATEWAY_CN: gateway, MORVANE_PINNED_REGION: "CN " };
  expect(cloudsForPages(settings)).toEqual({ CN: cloud, pinnedRegion: "CN" });
  expect(cloudsForPages({ MORVANE_PINNED_REGION: "cn" })).toEqual({});
});
