import type { Reader } from "#shared/readers.ts";

const NAMES: Readonly<Record<string, string>> = {
  arm64: "arm64",
  aarch64: "arm64",
  amd64: "amd64",
  x86_64: "amd64",
  x64: "amd64",
};

/** The kind of processor, under one of its names; empty when nobody knows it. */
export const normalizeStoreQappArch: Reader<string> = (value) =>
  (typeof value === "string" && NAMES[value.trim().toLowerCase()]) || "";
