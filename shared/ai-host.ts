import { flag, list, oneOf, optional, record, text, type ReadBy, wordOf } from "./readers.ts";

/** The coding agents on this computer that can be given the application's own tools. */
export const AI_HOSTS = ["codex", "claude-code", "workbuddy"] as const;
export const aiHost = oneOf(...AI_HOSTS);
export type AiHost = ReadBy<typeof aiHost>;

export const aiHostError = wordOf(
  "app-translocated",
  "quarn-missing",
  "windows-runtime-missing",
  "handshake-failed",
  "host-not-detected",
  "claude-cli-not-found",
  "claude-cli-failed",
  "workbuddy-cli-not-found",
  "workbuddy-cli-failed",
  "config-unreadable",
  "config-unwritable",
  "config-symlink-broken",
  "foreign-entry",
  "entry-unmanageable",
  "write-lost",
);
export type AiHostError = Exclude<ReadBy<typeof aiHostError>, "unknown">;

const detail = text(32_768);
export const aiHostStatus = record({
  id: aiHost,
  state: oneOf(
    "connected",
    "stale",
    "foreign",
    "unmanageable",
    "config-unreadable",
    "not-detected",
    "available",
    "cli-missing",
    "failed",
  ),
  /** What is registered there. */
  command: optional(detail),
  error: optional(aiHostError),
  errorDetail: optional(detail),
});
export type AiHostStatus = ReadBy<typeof aiHostStatus>;

export const aiHostSnapshot = record({
  quarnReady: flag,
  quarnPath: optional(detail),
  quarnError: optional(aiHostError),
  quarnErrorDetail: optional(detail),
  hosts: list(aiHostStatus),
});
export type AiHostSnapshot = ReadBy<typeof aiHostSnapshot>;
