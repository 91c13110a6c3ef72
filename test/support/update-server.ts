import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import { manifestSigningText, revocationSigningText } from "#main/page-bundle/signed-documents.ts";

/** An update server on loopback with a key of its own. */
export async function updateServerForTest() {
  const { publicKey, privateKey } = generateKeyPairSync("ed25519");
  const files = new Map<string, string | Uint8Array>();
  const asked: string[] = [];
  /** Stands in for the usual answer when it answers true. */
  const around = { answer: (_path: string, _response: ServerResponse): boolean => false };
  const server = createServer(({ url = "" }, response) => {
    asked.push(url);
    if (around.answer(url, response)) return;
    const file = files.get(url);
    response.writeHead(file === undefined ? 404 : 200).end(file);
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const signature = (text: string) => sign(null, Buffer.from(text), privateKey).toString("base64");
  const manifestPath = "/desktop/renderer/manifest.json";

  return {
    asked,
    around,
    files,
    manifestPath,
    key: publicKey.export({ type: "spki", format: "pem" }).toString(),
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    /** Offers a bundle; `change` spoils the manifest after it was signed. */
    offer(version: string, zip: Uint8Array, change: Record<string, unknown> = {}, minShell = "0.0.1"): void {
      const url = `${version}.zip`;
      const sha256 = createHash("sha256").update(zip).digest("hex");
      const manifest = { version, minShell, url, sha256 };
      files.set(`/desktop/renderer/${url}`, zip);
      files.set(
        manifestPath,
        JSON.stringify({ ...manifest, signature: signature(manifestSigningText(manifest)), ...change }),
      );
    },
    revoke(seq: number, revokedVersions: string[], change: Record<string, unknown> = {}): void {
      const list = { seq, minVersion: null, revokedVersions };
      const signed = { ...list, signature: signature(revocationSigningText(list)), ...change };
      files.set("/desktop/renderer/revocation.json", JSON.stringify(signed));
    },
  };
}
