/** A page of the workspace, and no app: its back button would only lead on. */
export const safeReturnTo = (from: unknown): string | undefined =>
  typeof from === "string" && /^\/workspace(?=[/?#]|$)(?!\/apps\/)/.test(from) ? from : undefined;
