import { codeAt, secretBytes } from "../totp.ts";
import type { PhonePart } from "./parts.ts";

/** Knows the codes of accounts that want a second proof. */
export const authenticator: PhonePart = {
  name: "Authenticator",
  reads: (text, { world }) => {
    const address = URL.parse(text);
    if (address?.protocol !== "otpauth:" || address.host !== "totp") return undefined;
    const { searchParams } = address;
    const secret = secretBytes(searchParams.get("secret") ?? "");
    if (!secret) return { title: "Authenticator", text: "This code holds no secret that can be read." };
    const code = codeAt(secret, world.now() / 1000, {
      digits: Number(searchParams.get("digits")) || 6,
      period: Number(searchParams.get("period")) || 30,
      hash: (searchParams.get("algorithm") ?? "SHA1").toLowerCase(),
    });
    return { title: code, text: `The code for ${decodeURIComponent(address.pathname.slice(1))}` };
  },
};
