const HOUR = 3_600_000;

export const POWERSHELL_LIMITS = {
  scriptBytes: 16_384,
  timeoutMs: 120_000,
  requestTtlMs: 900_000,
  receiptRecords: 4096,
  receipts: 16,
  outputBytes: 262_144,
  receiptTtlMs: 24 * HOUR,
  resultTtlMs: HOUR,
  cleanupIntervalMs: 60_000,
} as const;

/** Bytes of output in one answer. */
export const MAX_CHUNK = 65_536;
export const LONGEST_SCRIPT_RECORD = 32_768;
