import { expect, test } from "vitest";
import { appPackageUploadTimeoutMs } from "#shared/app-package.ts";
import { webServiceRouteEligible } from "./eligible-routes.ts";
import { normalizeLanTransferOrigin, normalizeOperation, normalizeOrigin } from "./operation.ts";

const operation = { deviceSn: " mvt1 ", path: "/api/v1/chat/sessions" };
const headers = { authorization: "Bearer t" };

test("an operation gets its missing values, and is refused whole", () => {
  expect(normalizeOperation({ ...operation, method: "post", body: "{}" }, 10, 20)).toEqual({
    operationId: expect.stringMatching(/^[\da-f-]{36}$/),
    deviceSn: "MVT1",
    path: operation.path,
    method: "POST",
    headers: {},
    body: "{}",
    timeoutMs: 10,
    maxBytes: 20,
    responseType: "text",
  });
  const bad: object[] = [
    { url: "http://elsewhere" },
    { operationId: "a b" },
    { deviceSn: "a/b" },
    { path: `/${"ü".repeat(4096)}` },
    { headers: { Host: "x" } },
    { requiredContract: "file.other.v1" },
    { body: 1 },
    { timeoutMs: 0 },
    { maxBytes: 1.5 },
    { disableFailover: "yes" },
    { responseType: "json" },
  ];
  for (const part of bad)
    expect(normalizeOperation({ ...operation, ...part }, 10, 20), JSON.stringify(part)).toBeUndefined();
});

test.each<[string, Parameters<typeof webServiceRouteEligible>[0], boolean]>(
  (
    [
      ["an ordinary read", {}, true],
      ["without a token", { headers: {} }, false],
      ["with a token of the cloud", { headers: { ...headers, "X-Cloud-Authorization": "Bearer c" } }, false],
      ["without sign-in", { skipAuth: true }, false],
      ["with a token of the caller's own", { authSource: "caller" }, false],
      ["outside the API", { path: "/ws/chat" }, false],
      ["of the sign-in", { path: "/api/v1/auth/exchange" }, false],
      ["that climbs", { path: "/api/v1/file/%2e%2e/x" }, false],
      ["with an empty part", { path: "/api/v1/file//x" }, false],
      ["with a hidden slash", { path: "/api/v1/file/a%2Fb" }, false],
      ["with half a character", { path: "/api/v1/file/%E0" }, false],
      ["with a secret in its address", { path: "/api/v1/file/view?Token=x" }, false],
      [
        "of a contract",
        { path: "/api/v1/file/recent-activity?limit=50", requiredContract: "file.recent-activity.v1" },
        true,
      ],
      [
        "beyond a contract",
        { path: "/api/v1/file/recent-activity?limit=51", requiredContract: "file.recent-activity.v1" },
        false,
      ],
      ["of another contract", { path: "/api/v1/file/bookmarks", requiredContract: "file.bookmarks.v1" }, false],
      [
        "that clears a session",
        { method: "POST", path: "/api/v1/chat/agents/a/sessions/b/clear", requiredContract: "chat.session-clear.v1" },
        true,
      ],
    ] as const
  ).map(([name, part, eligible]) => [
    name,
    { method: "GET", path: operation.path, headers, authSource: "device-storage", ...part },
    eligible,
  ]),
)("a request %s", (_, asked, eligible) => {
  expect(webServiceRouteEligible(asked)).toBe(eligible);
});

test("only the begin of a tunnel and an address on the local network lead to a device", () => {
  const lan = ["http://172.31.255.1:9090/", "https://10.0.0.1", "http://192.168.1.2"];
  expect(lan.map((url) => normalizeLanTransferOrigin(url))).toEqual([
    "http://172.31.255.1:9090",
    "https://10.0.0.1",
    "http://192.168.1.2",
  ]);
  const others = [
    "http://172.32.0.1",
    "http://nas.local",
    "http://169.254.1.1",
    "http://127.1.0.2",
    "http://3232235777",
  ];
  others.push("http://10.0.0.1/x", "http://10.0.0.1?", "http://10.0.0.1#", "http://a@10.0.0.1", "ftp://10.0.0.1");
  expect(others.filter((url) => normalizeLanTransferOrigin(url))).toEqual([]);
  expect(normalizeLanTransferOrigin("http://127.1.0.2:9090", true)).toBe("http://127.1.0.2:9090");
  expect(normalizeOrigin("http://127.0.0.1:5000/")).toBe("http://127.0.0.1:5000");
  expect(["http://127.0.0.1", "https://127.0.0.1:5000", "http://localhost:5000"].filter(normalizeOrigin)).toEqual([]);
});

test.each([
  [1, 240_000],
  [100 * 2 ** 20, 280_000],
  [1620 * 2 ** 20, 1_800_000],
  [2 ** 31, 1_800_000],
  [0, null],
  [1.5, null],
  [2 ** 31 + 1, null],
])("a package of %d bytes may take %s ms", (size, limit) => {
  if (limit) expect(appPackageUploadTimeoutMs(size)).toBe(limit);
  else expect(() => appPackageUploadTimeoutMs(size)).toThrow("app package size must be between 1 byte and 2 GiB");
});
