import { constant, filledText, finite, list, mapped, optional, record, text } from "#shared/readers.ts";
import { noBody, routesOf } from "../http/routes.ts";
import type { Envelope } from "./envelopes.ts";
import { bearerOfAnyFamily, family, type Member } from "./families.ts";
import { speak, waveFile } from "./voice/speaker.ts";
import { typedAnswer } from "./voice/typed-answers.ts";

/** The speech service speaks plainly, without the gateway's envelope. */
const plain: Envelope = { success: (data) => data, failure: ({ message }) => ({ error: { message } }) };

const sound = routesOf<Member>();
const wanted = record({
  model: filledText(100),
  input: mapped(filledText(1024), (words) => (Buffer.byteLength(words) <= 1024 ? words : undefined)),
  voice: filledText(100),
  response_format: constant("mp3"),
  speed: finite,
});

export const speech = family(bearerOfAnyFamily, plain, (route) => [
  // Whatever is said to it, it hears the same.
  route("POST", "/ai/v1/audio/transcriptions", noBody, () => ({
    text: "Put milk on the shopping list.",
    language: "en",
    provider: "simulated",
    model: "stt-lite",
  })),
  sound("POST", "/ai/v1/audio/speech", wanted, async ({ body }) => ({
    status: 200,
    headers: { "content-type": "audio/wav" },
    bytes: waveFile(await speak(body.input)),
  })),
  route(
    "POST",
    "/ai/v1/chat/completions",
    record({ messages: list(record({ role: text(20), content: text(100_000) })), model: optional(text(100)) }),
    ({ body }) => ({
      choices: [{ message: { role: "assistant", content: JSON.stringify(typedAnswer(body.messages)) } }],
    }),
  ),
]);
