import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { parseIpv4 } from "#shared/ipv4.ts";
import { isPublicIpv4, parsePeertunEndpoint, resolveDohIpv4WithFetch, withTimeout } from "./endpoints.ts";

test.each([
  [" [::1]:7000 ", { host: "::1", port: 7000, isIpv6: true }],
  ["relay.example:65535", { host: "relay.example", port: 65_535, isIpv6: false }],
  ["host:0", null],
  ["host:65536", null],
  ["host:", null],
  [":7000", null],
  ["a:b:7000", null],
  ["[::1]7000", null],
  ["[]:7000", null],
  ["[::1]:7e3", null],
])("the endpoint %j", (text, endpoint) => {
  expect(parsePeertunEndpoint(text)).toEqual(endpoint);
});

test("addresses that lead nowhere in the public network are known", () => {
  const reserved = ["0.1.2.3", "10.0.0.1", "100.64.0.1", "100.127.9.9", "127.0.0.1", "169.254.1.1", "172.16.0.1"];
  reserved.push("172.31.0.1", "192.0.2.1", "192.88.99.1", "192.168.1.1", "198.18.0.7", "198.19.0.7", "198.51.100.1");
  reserved.push("203.0.113.9", "224.0.0.1", "255.255.255.255", "1.2.3", "1.2.3.256", "1.2.3.0x1", "name");
  expect(reserved.filter(isPublicIpv4)).toEqual([]);
  const open = ["1.2.3.4", "100.128.0.1", "172.15.0.1", "172.32.0.1", "192.88.98.1", "198.20.0.1", "223.9.9.9"];
  expect(open.filter((address) => !isPublicIpv4(address))).toEqual([]);
  expect(parseIpv4("010.2.3.4")).toEqual([10, 2, 3, 4]);
});

test("a name is looked up over HTTPS, and only its addresses count", async () => {
  const answers: Record<string, [status: number, body: string]> = {
    "/ok": [200, JSON.stringify({ Answer: [{ type: 5, data: "x.example." }, { type: 1, data: "1.2.3.4" }, null] })],
    "/odd": [200, "[]"],
    "/refused": [503, ""],
    "/moved": [302, ""],
  };
  const asked: string[] = [];
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    const [status, body] = answers[url.split("?")[0] ?? ""] ?? [404, ""];
    response.writeHead(status, { location: "/ok" }).end(body);
  });
  await new Promise<void>((resolve) => void server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const ask = (path: string) =>
    resolveDohIpv4WithFetch("relay.example", `http://127.0.0.1:${(server.address() as AddressInfo).port}${path}`, 5000);
  expect(await ask("/ok")).toEqual(["1.2.3.4"]);
  expect(await ask("/odd")).toEqual([]);
  await expect(ask("/refused")).rejects.toThrow("DoH HTTP 503");
  await expect(ask("/moved")).rejects.toThrow();
  expect(asked.map((url) => url.split("?")[1])).toEqual(Array(4).fill("name=relay.example&type=A"));
  await expect(withTimeout(new Promise(() => {}), 1, "waiting")).rejects.toThrow("waiting timed out after 1ms");
});
