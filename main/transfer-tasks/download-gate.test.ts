import { expect, test } from "vitest";
import { hostForTest } from "#test/support/host.ts";
import { downloadName } from "./download-names.ts";
import { TaskDownloadSenderGate } from "./download-gate.ts";
import { normalizeTargetPath, TargetPathLocks } from "./target-locks.ts";

test("a window that shows one thing saves only where the user has just pointed, once, and replaces nothing", async () => {
  const { host, open, shell } = hostForTest();
  const gate = new TaskDownloadSenderGate(host.devices);
  for (const role of ["main", "preview", "detached-chat", "app"] as const) await open(role);
  const [main, preview, detached, app] = [...shell.windows];
  host.devices.onlyDeviceOf.set(detached!, "OWN1");
  const request = {
    baseUrl: "http://192.168.1.2",
    deviceSn: "OWN1",
    accessToken: "t",
    targetDir: "/home/me",
    files: [{ path: "/a" }],
  };
  const anywhere = { ...request, conflictPolicy: "overwrite" } as const;
  expect(gate.refusal(main!, anywhere)).toBe("download folder was never picked");
  gate.rememberPickedFolder(main!, "/home/me/Downloads");
  expect(gate.refusal(main!, anywhere)).toBe("download folder was never picked");
  expect(gate.refusal(main!, { ...anywhere, targetDir: "/home/me/Downloads/../.config/autostart" })).not.toBe(null);
  expect(gate.refusal(main!, { ...anywhere, targetDir: "/home/me/Downloads/films" })).toBe(null);
  expect(gate.refusal(main!, { ...anywhere, targetDir: "/home/me/Downloads" })).toBe(null);
  expect(gate.refusal(app!, request)).toBe("download sender is not allowed");
  gate.rememberPickedFolder(preview!, "/home/me/");
  expect(gate.refusal(preview!, { ...request, conflictPolicy: "overwrite" })).toBe(
    "a preview window download keeps both copies",
  );
  expect(gate.refusal(preview!, request)).toBe(null);
  expect(gate.refusal(preview!, request)).toBe("download folder was not picked in this window");
  gate.rememberPickedFolder(detached!, "/home/me");
  expect(gate.refusal(detached!, { ...request, deviceSn: "OTHER" })).toBe(
    "download device is not the window's own device",
  );
  expect(gate.refusal(detached!, request)).toBe("download target is not allowed");
});

test.each([
  ["Budget 3/4.wav", "Budget 3_4.wav"],
  ["../..", ".._.."],
  ["..", ""],
  [".env", ".env"],
  ["What?.pdf", "What?.pdf"],
  [`${"长".repeat(200)}.wav`, `${"长".repeat(83)}.wav`],
  [7, ""],
])("%j is saved as %j", (title, name) => expect(downloadName(title)).toBe(name));

test("a folder that an import holds is busy with all above and below it, on its device", () => {
  const locks = new TargetPathLocks();
  locks.hold("import", "SN1", "/data//agents/./x/");
  const isBusy = (sn: string | null, path: unknown) => locks.conflicting(sn, path) !== null;
  expect(["/data", "/data/agents/x", "\\data\\agents\\x\\sub", "/"].map((path) => isBusy("sn1", path))).toEqual([
    true,
    true,
    true,
    true,
  ]);
  expect(
    ["/data/agents/xy", "data/agents/x", "/data/agents/../agents/x", 7].map((path) => isBusy("SN1", path)),
  ).toEqual([false, false, false, false]);
  expect([isBusy("SN2", "/data"), isBusy(null, "/data")]).toEqual([false, true]);
  expect(["//", "/a//b/./"].map(normalizeTargetPath)).toEqual(["/", "/a/b"]);
});
