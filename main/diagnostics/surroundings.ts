import { safeOperationalDetails, type SafeDetails } from "#shared/diagnostics/operational-failure.ts";

type Provider = () => Readonly<Record<string, unknown>>;
const providers = new Map<string, Provider>();

/** Tells each report how a part of the application stands. */
export const describeWith = (context: `desktop_${string}`, provider: Provider): void =>
  void providers.set(context, provider);

/** What every part says of itself now. One that fails costs no report. */
export function hostSurroundings(): Record<string, SafeDetails> {
  const told: Record<string, SafeDetails> = {};
  for (const [context, provider] of providers) {
    try {
      told[context] = safeOperationalDetails(provider());
    } catch {
      told[context] = { unavailable: true };
    }
  }
  return told;
}
