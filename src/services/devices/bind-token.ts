import { DEVICE_API_PORT } from "#shared/device-ports.ts";
import { anything, isRecord, readJson } from "#shared/readers.ts";
import { reachableHost } from "#src/utils/simulated-host.ts";
import { localHttp } from "#src/utils/http/local-http/index.ts";

const PATH = "/issue-bind-token";

/** Asks a device on the local network for the token by which the cloud binds it. It is good for five minutes. */
export async function requestDeviceTokenFromLanNas(host: string, port = DEVICE_API_PORT): Promise<string> {
  const answer = await localHttp({
    url: `http://${reachableHost(host)}:${port}/api/v1/device${PATH}`,
    timeoutMs: 8000,
  });
  if (!answer.ok) throw new Error(`${PATH} unreachable: ${answer.error || "network"}`);
  if (answer.status !== 200) throw new Error(`${PATH} HTTP ${answer.status}: 设备端 endpoint 可能未实现`);
  const body = readJson(answer.body || "{}", anything);
  if (body === undefined) throw new Error(`${PATH} 响应解析失败`);
  const data = isRecord(body) && isRecord(body["data"]) ? body["data"] : {};
  const token = data["device_token"] || data["deviceToken"];
  if (typeof token !== "string" || !token) throw new Error(`${PATH} 响应缺 device_token 字段`);
  return token;
}
