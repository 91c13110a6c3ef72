import { expect, test } from "vitest";
import { encodingOf } from "./file-text.ts";

const bytes = (hex: string) => Uint8Array.from(hex.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
const western = (text: string) => Uint8Array.from(text, (letter) => letter.charCodeAt(0));

// Whatever language the interface has.
test.each([
  ["你好，世界。余额 12.50", bytes("c4e3bac3a3accac0bde7a1a3d3e0b6ee2031322e3530")],
  ["中文你好世界", bytes("a4a4a4e5a741a66ea540acc9")],
  ["こんにちは", bytes("82b182f182c982bf82cd")],
  ["Größe, Käse und Straße", western("Größe, Käse und Straße")],
  ["déjà à l’hôtel été".replace("’", "'"), western("déjà à l'hôtel été")],
  ["ganz neu: Größe", new TextEncoder().encode("ganz neu: Größe")],
])("%s is read as it was written", (text, written) =>
  expect(new TextDecoder(encodingOf(written)).decode(written)).toBe(text),
);
