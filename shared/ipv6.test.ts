import { expect, test } from "vitest";
import { uniqueLocalIpv6 } from "./ipv6.ts";

test("only an address that stays at home counts as one", () => {
  expect(["FD12:0::1", "[fd12::1]"].map(uniqueLocalIpv6)).toEqual(["[fd12::1]", "[fd12::1]"]);
  const others = ["fe80::1", "2001:db8::1", "::1", "fd::1", "fc00::a%eth0", "fd12::zz", "fd12::1]:80/x", "192.168.1.2"];
  expect(others.filter(uniqueLocalIpv6)).toEqual([]);
});
