import { createServer, type IncomingMessage, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, onTestFinished, test } from "vitest";
import type { DesktopBridge } from "#shared/bridge/desktop.ts";
import type { DeviceRequest, LocalFetchRequest } from "#shared/bridge/device-calls.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { devLocalServerTarget, localProxyTargets } from "./development-targets.ts";
import { localHttp, type LocalHttpOptions } from "./index.ts";

afterEach(() => {
  globalThis.desktop = undefined;
});

const answered: LocalHttpResult = { ok: true, status: 200, headers: {}, body: "done", elapsedMs: 1 };
const device = { sn: "MVT1", path: "/api/v1/things" };

/** A host that answers a device request once the test says so. */
function host() {
  const requests: DeviceRequest[] = [];
  const fetches: LocalFetchRequest[] = [];
  const cancelled: string[][] = [];
  const answers: ((result: LocalHttpResult) => void)[] = [];
  const bridge: DesktopBridge = {
    deviceConnections: {
      request: (request) => {
        requests.push(request);
        return new Promise((resolve) => answers.push(resolve));
      },
      cancelRequest: async (...named) => void cancelled.push(named),
    },
    peertun: {
      localFetch: async (request) => {
        fetches.push(request);
        return answered;
      },
    },
  };
  globalThis.desktop = bridge;
  return { requests, fetches, cancelled, answer: (result: LocalHttpResult) => answers.shift()?.(result) };
}

test("a request for a device goes to the host, and a cancel names it", async () => {
  const { requests, cancelled, answer } = host();
  const cancel = new AbortController();
  const heard: unknown[] = [];
  const call = localHttp({
    url: "http://unused",
    device: { ...device, disableFailover: true },
    method: "PUT",
    headers: { Accept: "text/plain" },
    body: "text",
    signal: cancel.signal,
    onDispatch: () => heard.push("dispatch"),
    onUploadProgress: (fraction) => heard.push(fraction),
  });
  await expect.poll(() => requests.length).toBe(1);
  cancel.abort();
  const late: LocalHttpResult = {
    ok: false,
    error: "cancelled",
    errorCode: "unknown",
    errorStage: "request",
    requestMayHaveReachedServer: true,
    elapsedMs: 3,
  };
  answer(late);

  expect(await call).toEqual(late);
  const requestId = requests[0]?.requestId ?? "";
  expect(JSON.parse(JSON.stringify(requests))).toEqual([
    {
      requestId,
      ...device,
      disableFailover: true,
      method: "PUT",
      headers: { Accept: "text/plain" },
      body: "text",
      timeoutMs: 10_000,
    },
  ]);
  expect(requestId).toMatch(/^[0-9a-f-]{36}$/);
  expect(cancelled).toEqual([["MVT1", requestId]]);
  expect(heard).toEqual(["dispatch", 0]);
});

test("what is cancelled before it leaves is never sent", async () => {
  const { requests, fetches } = host();
  const reason = new Error("closed");
  await expect(localHttp({ url: "", device, signal: AbortSignal.abort(reason) })).rejects.toBe(reason);
  const cancel = new AbortController();
  const onDispatch = () => cancel.abort(reason);
  await expect(localHttp({ url: "http://10.0.0.2", signal: cancel.signal, onDispatch })).rejects.toBe(reason);
  expect([...requests, ...fetches]).toEqual([]);
});

/** The form as a real server's parser reads it. */
const readForm = async (sent: LocalFetchRequest | undefined) => {
  const form = await new Response(sent?.body ?? sent?.bodyBlob ?? null, { headers: sent?.headers ?? {} }).formData();
  return Promise.all(
    [...form].map(async ([name, value]) =>
      typeof value === "string" ? [name, value] : [name, value.name, value.type, await value.text()],
    ),
  );
};

test("forms and blobs travel whole through the host", async () => {
  const { fetches } = host();
  const url = "http://10.0.0.2/upload";
  const form = new FormData();
  form.append('a "quoted"\r\nname', "Grüße\r\n--x");
  await localHttp({ url, body: form, headers: { "content-type": "multipart/form-data" } });
  expect(fetches[0]?.bodyBlob).toBeUndefined();
  expect(Object.keys(fetches[0]?.headers ?? {})).toEqual(["Content-Type"]);
  expect(await readForm(fetches[0])).toEqual([['a "quoted"\r\nname', "Grüße\r\n--x"]]);

  form.append("file", new File(["ü\0"], "x.txt", { type: "text/plain" }));
  form.append("file", new File([], ""));
  await localHttp({ url, body: form });
  expect((await readForm(fetches[1])).slice(1)).toEqual([
    ["file", "x.txt", "text/plain", "ü\0"],
    ["file", "blob", "application/octet-stream", ""],
  ]);

  const blob = new Blob(["x"]);
  await localHttp({ url, method: "POST", body: blob });
  expect(fetches[2]?.bodyBlob).toBe(blob);
});

test("three long bodies are under way at once, and short ones pass those that wait; what is cancelled never leaves", async () => {
  const { requests, answer } = host();
  const cancel = new AbortController();
  const reason = new Error("removed");
  const film = new Blob([new Uint8Array(5_000_000)]);
  const send = (name: string, signal?: AbortSignal, body = film) =>
    localHttp({ url: "", device: { ...device, path: `/${name}` }, body, signal });
  const calls = ["a", "b", "c"].map((name) => send(name));
  const removed = send("d", cancel.signal);
  const last = send("e");
  const short = [1, 2].map((name) => send(`short${name}`, undefined, new Blob(["?"])));
  await expect.poll(() => requests.map(({ path }) => path)).toEqual(["/a", "/b", "/c", "/short1"]);
  cancel.abort(reason);
  await expect(removed).rejects.toBe(reason);
  answer(answered);
  await expect.poll(() => requests.slice(4).map(({ path }) => path)).toEqual(["/short2"]);
  for (let open = 0; open < 2; open += 1) answer(answered);
  await expect.poll(() => requests.slice(5).map(({ path }) => path)).toEqual(["/e"]);
  for (let open = 0; open < 3; open += 1) answer(answered);
  const all = [...calls, last, ...short];
  expect(await Promise.all(all)).toEqual(all.map(() => answered));
});

async function server(listener: RequestListener): Promise<string> {
  const http = createServer(listener);
  await new Promise<void>((resolve) => void http.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    http.closeAllConnections();
    http.close();
  });
  return `http://127.0.0.1:${(http.address() as AddressInfo).port}/`;
}

test("in a plain browser the page asks by itself, under the same caps and with the same results", async () => {
  const url = await server((request, response) => {
    response.setHeader("retry-after", "5");
    response.setHeader("x-other", "1");
    if (request.url === "/declared") response.setHeader("content-length", "11");
    response.write("0123456789");
    response.end(request.url === "/silent" ? undefined : "a");
  });
  const ask = (options: Partial<LocalHttpOptions>) => localHttp({ url, ...options });
  const whole = { ok: true, status: 200, headers: { "retry-after": "5" } };
  const tooLarge = {
    ok: false,
    error: "response exceeds 10 bytes",
    errorCode: "response_too_large",
    errorStage: "response_body",
    requestMayHaveReachedServer: true,
  };
  expect(await ask({ maxBytes: 11 })).toMatchObject({ ...whole, body: "0123456789a" });
  expect(await ask({ maxBytes: 10 })).toMatchObject(tooLarge);
  expect(await ask({ url: `${url}declared`, maxBytes: 10 })).toMatchObject(tooLarge);
  expect(await ask({ maxBytes: 0 })).toMatchObject({ error: "invalid response size limit" });
  expect(await ask({ maxBytes: 4, responseType: "base64", truncate: true })).toMatchObject({
    ...whole,
    body: "",
    bodyBase64: btoa("0123"),
    truncated: true,
  });
});

test("a page's own request ends at its time limit or with the user's cancel", async () => {
  const open = new Set<IncomingMessage>();
  const url = await server((request) => {
    open.add(request);
    request.on("close", () => open.delete(request));
  });
  expect(await localHttp({ url, timeoutMs: 20 })).toMatchObject({ errorCode: "timeout", error: "timeout 20ms" });
  const cancel = new AbortController();
  const call = localHttp({ url, method: "POST", body: "x", signal: cancel.signal });
  await expect.poll(() => open.size).toBe(1);
  cancel.abort();
  expect(await call).toMatchObject({ errorCode: "browser_blocked_or_offline", requestMayHaveReachedServer: true });
  await expect.poll(() => open.size).toBe(0);
});

test("a development build's devices come from its settings", () => {
  expect(devLocalServerTarget({})).toBe("http://127.0.0.1:9090");
  expect(devLocalServerTarget({ MORVANE_DEV_DEVICE_HOST: " ", MORVANE_DEVICE_PORT: "81" })).toBe("http://127.0.0.1:81");
  const host = { MORVANE_DEV_DEVICE_HOST: "https://box:444", MORVANE_DEV_DEVICE_PORT: "90a" };
  expect(devLocalServerTarget(host)).toBe("https://box:444");
  expect(() => devLocalServerTarget({ MORVANE_DEV_DEVICE_PORT: "65536" })).toThrow("MORVANE_DEV_DEVICE_PORT");

  const more = "http://127.0.0.1:9090/x, http://10.0.0.2:9090 ,http://10.0.0.3";
  expect([...localProxyTargets({ MORVANE_DEV_DEVICE_ORIGINS: more })]).toEqual([
    ["http://127.0.0.1:9090", "/__morvane_device"],
    ["http://10.0.0.2:9090", "/__morvane_device_1"],
    ["http://10.0.0.3", "/__morvane_device_2"],
  ]);
  expect(() => localProxyTargets({ MORVANE_DEV_DEVICE_ORIGINS: "box" })).toThrow("MORVANE_DEV_DEVICE_ORIGINS");
});
