export type DataAvailability = "unavailable" | "loading" | "failed" | "ready";

type Known = { connected: boolean; loading: boolean; error: unknown; loaded: boolean };

/** What a screen can show of data that a device holds. */
export function resolveDataAvailability({ connected, loading, error, loaded }: Known): DataAvailability {
  if (!connected) return "unavailable";
  if (loading) return "loading";
  if (error) return "failed";
  return loaded ? "ready" : "loading";
}

export const isUnreadable = (availability: DataAvailability): boolean =>
  availability === "unavailable" || availability === "failed";
