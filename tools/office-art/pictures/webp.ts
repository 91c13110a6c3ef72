import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import start from "@jsquash/webp/codec/enc/webp_enc.js";
import { defaultOptions } from "@jsquash/webp/meta.js";
import type { Picture } from "./draw.ts";

// The plain encoder on every machine: the one for newer processors needn't write the same bytes.
const wasmBinary = readFileSync(fileURLToPath(import.meta.resolve("@jsquash/webp/codec/enc/webp_enc.wasm")));
const encoder = await start({ wasmBinary });

export function webp({ data, width, height }: Picture, quality: number | "lossless"): Uint8Array {
  const options = quality === "lossless" ? { lossless: 1, exact: 1 } : { quality, alpha_quality: 90 };
  const made = encoder.encode(data, width, height, { ...defaultOptions, ...options });
  if (!made) throw new Error(`A picture of ${width} × ${height} can't be written.`);
  return new Uint8Array(made);
}
