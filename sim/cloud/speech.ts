import { noBody } from "../http/routes.ts";
import type { Envelope } from "./envelopes.ts";
import { bearerOfAnyFamily, family } from "./families.ts";

/** The speech service speaks plainly, without the gateway's envelope. */
const plain: Envelope = { success: (data) => data, failure: ({ message }) => ({ error: { message } }) };

/** Whatever is said to it, it hears the same. */
export const speech = family(bearerOfAnyFamily, plain, (route) => [
  route("POST", "/ai/v1/audio/transcriptions", noBody, () => ({
    text: "Put milk on the shopping list.",
    language: "en",
    provider: "simulated",
    model: "stt-lite",
  })),
]);
