import { expect, test } from "vitest";
import { parseDevLanTarget } from "./manual-address.ts";

test.each([
  ["192.168.1.20", "8080", "192.168.1.20 8080"],
  ["192.168.1.20:9000", "8080", "192.168.1.20 9000"],
  ["[::1]", "", "::1 9090"],
  ["[fe80::1]:9000", "", "fe80::1 9000"],
  ["fe80::1", "", "fe80::1 9090"],
  ["study.local", "", "study.local 9090"],
  ["http://study.local:80/path", "", "study.local 9090"],
  ["", "", undefined],
  ["192.168.1.20:70000", "", undefined],
  ["study", "0", undefined],
  ["two words", "", undefined],
  ["ftp://study.local", "", undefined],
  ["http://me:secret@study.local", "", undefined],
])("%s with port %j leads to %s", (host, port, expected) => {
  const target = parseDevLanTarget(host, port);
  expect(target && `${target.host} ${target.port}`).toBe(expected);
});
