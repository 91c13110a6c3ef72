const SQLITE_FULL = 13;

/** Whether something failed because the disk is full, or the user's share of it. Pages know only the words of the system. */
export function isDiskFull(failure: unknown): boolean {
  if (!(failure instanceof Error)) return false;
  const { code = failure.message, errcode } = failure as Error & { code?: unknown; errcode?: unknown };
  return errcode === SQLITE_FULL || /\b(?:ENOSPC|EDQUOT)\b/.test(String(code));
}
