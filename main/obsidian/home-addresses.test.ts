import { expect, test } from "vitest";
import { homeHosts } from "./home-addresses.ts";

test("a vault gets its device’s addresses at home, old and new ones, and no other", () => {
  const named = ["192.168.1.20", "FD12:0::1", "[fd12::1]", "fc00::a%eth0", "fe80::1", "2001:db8::1", "::1", "fd::1"];
  expect([...homeHosts([...named, "127.0.0.1", "8.8.8.8", "fd12::zz", "fd12::1:9090/x", ""])]).toEqual([
    "192.168.1.20",
    "[fd12::1]",
  ]);
});
