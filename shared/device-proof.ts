import { fromBase64Url, toBase64Url } from "./base64.ts";

/**
 * How a device proves who it is. Anybody can repeat a serial number. The cloud has a key of each device and hands it out
 * with the account's list; whoever asks sends a question that nobody has asked before and the address at which they ask,
 * and the device signs both, if the address is its own. So an answer that somebody fetches from the device is worth
 * nothing at another address.
 */
const PROOF_ALGORITHM = { name: "ECDSA", namedCurve: "P-256", hash: "SHA-256" } as const;

/** Whoever asks from the far end of a tunnel doesn't know where it ends. */
export const AT_TUNNEL = "tunnel";

const TUNNELS_BEGIN_AT = "127.0.0.1";

/** As whoever asks there calls the address. */
function calledAddress(baseUrl: string): string {
  const { hostname, port, protocol } = new URL(baseUrl);
  if (hostname === TUNNELS_BEGIN_AT) return AT_TUNNEL;
  return `${hostname}:${port || (protocol === "https:" ? 443 : 80)}`;
}

/** What anybody may ask a device about itself. */
export const IDENTITY_PATH = "/api/v1/device/info";

type IdentityQuestion = { sn: string; challenge: string; at: string };

export const signedIdentity = ({ sn, challenge, at }: IdentityQuestion): string =>
  ["morvane-device-1", sn, challenge, at].join("\n");

/** What to ask a device of this serial number there, and the question that its answer has to sign. */
export function identityQuestion(sn: string, baseUrl: string): { path: string; question: IdentityQuestion } {
  const challenge = toBase64Url(crypto.getRandomValues(new Uint8Array(24)));
  const question = { sn, challenge, at: calledAddress(baseUrl) };
  const asked = new URLSearchParams({ challenge, at: question.at });
  return { path: `${IDENTITY_PATH}?${asked.toString()}`, question };
}

export async function isProven(question: IdentityQuestion, key: string, proof: string | undefined): Promise<boolean> {
  const [point, signature] = [fromBase64Url(key), fromBase64Url(proof ?? "")];
  if (!point || !signature) return false;
  try {
    const known = await crypto.subtle.importKey("raw", point, PROOF_ALGORITHM, false, ["verify"]);
    return await crypto.subtle.verify(
      PROOF_ALGORITHM,
      known,
      signature,
      new TextEncoder().encode(signedIdentity(question)),
    );
  } catch {
    return false;
  }
}
