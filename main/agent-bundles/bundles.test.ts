import { createHash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { recipientKey } from "#sim/agents/qai1.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import { transferPage } from "#test/support/transfer-page.ts";

const MEGABYTE = 1024 * 1024;

/** An export tool that packs one agent of this size, and a page whose device takes it. */
async function packing(size: number) {
  const tool = join(temporaryFolder(), "tool.cjs");
  const script = `
    const at = process.argv.indexOf("--output");
    if (at < 0) console.log('[{"id":"codex","name":"Codex"}]');
    else {
      const bytes = Buffer.alloc(${size}, "whole agents ");
      for (let i = 0; i < bytes.length; i += 4096) bytes.writeUInt32LE(i, i);
      require("node:fs").writeFileSync(process.argv[at + 1], bytes);
      console.log('{"agent_name":"Codex","sessions":3}');
    }`;
  writeFileSync(tool, `#!${process.execPath}\n${script}`, { mode: 0o755 });
  // Windows runs no script by its first line.
  const command = process.platform === "win32" ? `${tool}.cmd` : tool;
  if (command !== tool) writeFileSync(command, `@"${process.execPath}" "%~dp0tool.cjs" %*`);
  vi.stubEnv("MORVANE_AGENT_EXPORT_BIN", command);
  onTestFinished(() => void vi.unstubAllEnvs());
  const folder = temporaryFolder();
  const leftover = join(folder, "agent-bundles/agent-bundle-of-a-crash");
  mkdirSync(leftover, { recursive: true });
  const page = await transferPage({}, folder);
  const bundles = page.desktop.agentBundles!;
  const { baseUrl, deviceSn, accessToken: token } = page.session;
  const ask = async (method: string, path: string, body?: object) => {
    const answer = await fetch(`${baseUrl}/api/v1/agent-import/${path}`, {
      method,
      headers: { authorization: `Bearer ${token}` },
      ...(body && { body: JSON.stringify(body) }),
    });
    return ((await answer.json()) as { data: Record<string, string & number> }).data;
  };
  const built = await bundles.build!({ id: "codex" });
  if (!built.ok) throw new Error(built.error.message);
  const { bundleId } = built.bundle;
  const described = await bundles.describe!(bundleId);
  if (!described.ok) throw new Error(described.error.message);
  const { plaintextSizeBytes, plaintextSha256 } = described.description;
  const begun = await ask("POST", "uploads", {
    agent_name: "Codex",
    plaintext_size: plaintextSizeBytes,
    plaintext_sha256: plaintextSha256,
  });
  const uploadId = String(begun["upload_id"]);
  const target = {
    bundleId,
    deviceSn,
    uploadId,
    token,
    chunkBytes: Number(begun["chunk_bytes"]),
    totalChunks: Number(begun["total_chunks"]),
  };
  const kept = () => readdirSync(join(folder, "agent-bundles"));
  return { ...page, bundles, ask, target, plaintextSha256, kept, leftover };
}

test("a whole agent reaches the device in chunks, also when the line was cut", async () => {
  const { bundles, ask, target, plaintextSha256, device, leftover, kept } = await packing(9 * MEGABYTE + 5);
  expect(existsSync(leftover)).toBe(false);
  expect(await bundles.list!()).toEqual({ ok: true, agents: [{ id: "codex", name: "Codex" }] });
  expect(target.totalChunks).toBe(3);
  expect(await bundles.uploadToDevice!({ ...target, totalChunks: 2 })).toMatchObject({ ok: false });

  device.fail(`PUT /api/v1/agent-import/uploads/${target.uploadId}/chunks/1`, "reset");
  expect(await bundles.uploadToDevice!(target)).toMatchObject({ ok: false });
  const size = 9 * MEGABYTE + 5;
  const result = { sentChunks: 3, totalChunks: 3, sentBytes: size, totalBytes: size };
  expect(await bundles.uploadToDevice!(target)).toEqual({ ok: true, result });
  const { import_id } = await ask("POST", `uploads/${target.uploadId}/complete`);
  expect(await ask("GET", `jobs/${import_id}`)).toMatchObject({ status: "completed", sha256: plaintextSha256 });
  expect(kept()).toHaveLength(1);
  await bundles.discard!(target.bundleId);
  expect(kept()).toEqual([]);
});

test.each(["another account", "a closed page", "a discarded bundle"])("%s ends an upload at once", async (end) => {
  const { bundles, target, device, home, sign, host, kept } = await packing(5 * MEGABYTE);
  device.fail(`PUT /api/v1/agent-import/uploads/${target.uploadId}/chunks/1`, { hold: "second" });
  const upload = bundles.uploadToDevice!(target);
  await home.world.holds.held("second");
  if (end === "another account") sign("lee", 2);
  else if (end === "a closed page") void host.main.current?.close();
  else await bundles.discard!(target.bundleId);
  if (end !== "a closed page") expect(await upload).toMatchObject({ ok: false });
  await expect.poll(kept).toEqual([]);
  home.world.holds.release("second");
});

test("an encrypted agent opens only with the device's key, and only whole", async () => {
  const { bundles, target } = await packing(3 * MEGABYTE + 100);
  let stored = Buffer.alloc(0);
  const server = createServer((request, response) => {
    const pieces: Buffer[] = [];
    request.on("data", (piece: Buffer) => pieces.push(piece));
    request.on("end", () => {
      stored = Buffer.concat(pieces);
      response.end();
    });
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => void server.close());
  const { port } = server.address() as { port: number };
  const key = recipientKey();
  const recipient = { runtimeId: "r", keyId: "1", publicKeyBase64url: key.publicKeyBase64url };
  const send = (url: string, method = "PUT") =>
    bundles.encryptAndUpload!({
      bundleId: target.bundleId,
      transferId: "t",
      recipient,
      upload: { url, method, headers: { "content-length": "1" } },
    });
  const store = `http://127.0.0.1:${port}/place`;
  for (const [url, method, message] of [
    ["http://10.0.0.1/place", "PUT", "upload URL must be https"],
    ["https://objects.morvane.example/place", "PUT", "upload URL host not allowed: objects.morvane.example"],
    ["https://a.objects.morvane.example.evil.example/", "PUT", /not allowed/],
    [store, "POST", "upload method must be PUT"],
  ] as const)
    expect(await send(url, method)).toMatchObject({
      error: { message: typeof message === "string" ? message : expect.stringMatching(message) },
    });
  expect(stored).toHaveLength(0);

  const sha256 = (bytes: Buffer) => createHash("sha256").update(bytes).digest("hex");
  expect(await send(store, "put")).toMatchObject({ ok: true, result: { cipherSizeBytes: stored.length } });
  const described = await bundles.describe!(target.bundleId);
  expect(described).toMatchObject({ description: { plaintextSha256: sha256(key.open(stored)) } });

  const frame = MEGABYTE + 16;
  const begin = stored.indexOf("\n") + 1;
  const frames = [0, 1, 2, 3].map((at) => stored.subarray(begin + at * frame, begin + (at + 1) * frame));
  const [first, second, third, last] = frames as [Buffer, Buffer, Buffer, Buffer];
  const head = stored.subarray(0, begin);
  const changed = Buffer.from(stored);
  changed[begin + frame + 7]! ^= 1;
  const renamed = Buffer.from(stored.toString("latin1").replace('"transfer_id":"t"', '"transfer_id":"u"'), "latin1");
  for (const damaged of [
    changed,
    renamed,
    Buffer.concat([head, first, second, third]),
    Buffer.concat([head, second, first, third, last]),
  ])
    expect(() => key.open(damaged)).toThrow();
  expect(() => recipientKey().open(stored)).toThrow();
});
