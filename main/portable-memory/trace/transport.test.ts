import { expect, test } from "vitest";
import { readSyncTransport } from "./transport.ts";

test("only addresses of the user's own network count as such", () => {
  const isTaken = (host: string) => typeof readSyncTransport({ deviceSn: "MVT1", mode: "lan", host }, []) === "object";
  const own = [
    "192.168.1.4",
    "10.0.0.7",
    "127.0.0.1",
    "localhost",
    "cabin.local",
    "[fe80::1]",
    "[fd12:3456::1]",
    "[::1]",
  ];
  const others = ["10.evil.example", "feed.example", "fd.example", "8.8.8.8", "[2001:db8::1]", ""];
  expect(own.filter((host) => !isTaken(host))).toEqual([]);
  expect(others.filter(isTaken)).toEqual([]);
});
