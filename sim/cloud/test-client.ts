import { createECDH, hkdfSync, randomBytes } from "node:crypto";
import { HANDSHAKE_PATH, HKDF_INFO, PROTOCOL, SIGNING_HEADERS } from "#shared/cloud-protocol.ts";
import type { HandshakeAnswer } from "#shared/cloud-protocol.ts";
import { signatureOf } from "./signing.ts";

/** The five protocol headers; a test changes single ones to see them refused. */
type Signature = { protocol: string; token: string; timestamp: string; nonce: string; signature: string };
type Asked = { bearer?: string; change?: (signature: Signature) => Partial<Signature> };

export type Answer = { status: number; data: Record<string, unknown>; code: string; reason?: string; meta?: unknown };

/** Signs requests for tests of the cloud. It never repeats a request by itself. */
export async function testClient(url: string) {
  const keys = createECDH("prime256v1");
  const opened = await fetch(url + HANDSHAKE_PATH, {
    method: "POST",
    body: JSON.stringify({ client_pubkey: keys.generateKeys("base64url") }),
  });
  const { data } = (await opened.json()) as { data: HandshakeAnswer };
  const secret = keys.computeSecret(data.server_pubkey, "base64url");
  const key = Buffer.from(hkdfSync("sha256", secret, Buffer.from(data.salt, "base64url"), HKDF_INFO, 32));

  return async (method: string, address: string, body?: unknown, { bearer, change }: Asked = {}): Promise<Answer> => {
    const [path = "", search] = address.split("?");
    const bytes = Buffer.from(body === undefined ? "" : typeof body === "string" ? body : JSON.stringify(body));
    const [timestamp, nonce] = [String(data.server_time), randomBytes(16).toString("hex")];
    const request = { method, path, query: new URLSearchParams(search), body: bytes };
    const honest = { protocol: PROTOCOL, token: data.qcap_token, timestamp, nonce };
    const planned = { ...honest, ...change?.({ ...honest, signature: "" }) };
    const signature = { signature: signatureOf(key, { ...request, ...planned }), ...planned };
    const headers: Record<string, string> = bearer ? { authorization: `Bearer ${bearer}` } : {};
    for (const name of Object.keys(SIGNING_HEADERS) as (keyof Signature)[]) {
      if (signature[name]) headers[SIGNING_HEADERS[name]] = signature[name];
    }
    const response = await fetch(url + address, { method, headers, ...(bytes.length && { body: bytes }) });
    const envelope = (await response.json()) as Omit<Answer, "status" | "data"> & { data?: Answer["data"] };
    return { ...envelope, data: envelope.data ?? {}, status: response.status };
  };
}
