import { expect, test } from "vitest";
import { SIGNING_VECTORS as known } from "#shared/cloud-signing-vectors.ts";
import { agreeOnKey, canonicalQuery, signatureOf } from "./signing.ts";

const bytes = (hex: string) => Buffer.from(hex, "hex");

test("key agreement and signatures give the known answers", () => {
  const agreed = agreeOnKey(
    Buffer.from(known.clientPublicKey, "base64url"),
    bytes(known.serverPrivateKeyHex),
    bytes(known.saltHex),
  );
  expect({
    serverPublicKey: agreed?.serverPublicKey.toString("base64url"),
    sharedSecretHex: agreed?.sharedSecret.toString("hex"),
    signingKeyHex: agreed?.key.toString("hex"),
  }).toEqual({
    serverPublicKey: known.serverPublicKey,
    sharedSecretHex: known.sharedSecretHex,
    signingKeyHex: known.signingKeyHex,
  });
  for (const request of known.requests) {
    const query = new URLSearchParams(request.query.map(([key, value]) => [key, value]));
    expect(canonicalQuery(query)).toBe(request.canonicalQuery);
    expect(
      signatureOf(bytes(known.signingKeyHex), {
        ...request,
        query,
        body: Buffer.from(request.body),
        timestamp: String(known.timestamp),
        nonce: known.nonce,
      }),
    ).toBe(request.signature);
  }
});
