import { createCipheriv, createHash, hkdfSync, randomBytes } from "node:crypto";
import { x25519PublicFromPrivate, x25519Shared } from "./x25519.ts";

/**
 * An encrypted bundle: one line of JSON says for whom it is, then come frames of a megabyte. Each has its number as
 * nonce and says whether it is the last, so that none can be exchanged, changed or missing unseen.
 */
export const FRAME_BYTES = 1024 * 1024;

type Plain = {
  transferId: string;
  recipient: { runtimeId: string; keyId: string; publicKey: Uint8Array };
  size: number;
  sha256: string;
  read: () => AsyncIterable<Buffer>;
  write: (block: Buffer) => Promise<void>;
};

async function* framesOf(source: AsyncIterable<Buffer>): AsyncGenerator<Buffer> {
  let held: Buffer[] = [];
  let length = 0;
  for await (const piece of source) {
    held.push(piece);
    length += piece.length;
    if (length < FRAME_BYTES) continue;
    let whole = Buffer.concat(held);
    for (; whole.length >= FRAME_BYTES; whole = whole.subarray(FRAME_BYTES)) yield whole.subarray(0, FRAME_BYTES);
    held = [whole];
    length = whole.length;
  }
  if (length) yield Buffer.concat(held);
}

export async function encryptQai1({ transferId, recipient, size, sha256, read, write }: Plain) {
  const own = randomBytes(32);
  const header = {
    format: "qai1",
    transfer_id: transferId,
    runtime_id: recipient.runtimeId,
    key_id: recipient.keyId,
    sender_public_key: x25519PublicFromPrivate(own).toString("base64url"),
    frame_bytes: FRAME_BYTES,
    plaintext_size: size,
    plaintext_sha256: sha256,
  };
  const line = Buffer.from(`${JSON.stringify(header)}\n`);
  const key = Buffer.from(hkdfSync("sha256", x25519Shared(own, recipient.publicKey), "qai1", line, 32));

  const hash = createHash("sha256");
  let cipherSizeBytes = 0;
  const put = async (block: Buffer) => {
    hash.update(block);
    cipherSizeBytes += block.length;
    await write(block);
  };
  await put(line);
  let [number, done] = [0, 0];
  for await (const frame of framesOf(read())) {
    done += frame.length;
    const nonce = Buffer.alloc(12);
    nonce.writeUIntBE(number++, 6, 6);
    const cipher = createCipheriv("aes-256-gcm", key, nonce).setAAD(Buffer.from([Number(done >= size)]));
    const sealed = Buffer.concat([cipher.update(frame), cipher.final()]);
    await put(Buffer.concat([sealed, cipher.getAuthTag()]));
  }
  if (done !== size) throw new Error("the bundle has changed meanwhile");
  return { cipherSha256: hash.digest("hex"), cipherSizeBytes };
}
