import { t } from "#src/i18n/imChannel.ts";
import { isKnownChannelFailureClass, verdictHappened } from "./failure-classes.ts";

const REASONS = {
  "onboarding.saving": "scan.finishingText",
  "onboarding.denied": "scan.denied",
  "onboarding.expired": "scan.expired",
  "state.connection_verifying": "scan.finishingText",
  "state.awaiting_owner_pairing": "errors.class.ownerUnverified",
  "state.driver_offline": "error.driverStart",
} as const;

/** Our sentence for why a device says that something stands as it does; undefined for a reason that nobody here knows. */
export function statusReasonText(key: string | undefined): string | undefined {
  const [, family, reason = ""] = /^channel\.(status|onboarding|state)\.(.+)$/.exec(key?.trim() ?? "") ?? [];
  if (family === "status") return isKnownChannelFailureClass(reason) ? verdictHappened(reason) : undefined;
  const name = `${family}.${reason}`;
  return Object.hasOwn(REASONS, name) ? t(`imChannel:${REASONS[name as keyof typeof REASONS]}`) : undefined;
}
