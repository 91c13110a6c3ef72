import { factsOf, type Region } from "#shared/regions.ts";
import { PrivacyPopup } from "./privacy-popup.tsx";
import { UncheckedTermsDialog } from "./unchecked-terms-dialog.tsx";
import type { LoginConsent } from "./use-login-consent.ts";

/** Asks for the consent that a way of signing in waits for. */
export function ConsentDialog({ region, consent }: { region: Region; consent: LoginConsent }) {
  const { dialogOpen, accept, dismiss } = consent;
  return factsOf(region).asksConsentFirst ? (
    <PrivacyPopup open={dialogOpen} onAccept={accept} onDecline={dismiss} />
  ) : (
    <UncheckedTermsDialog open={dialogOpen} onOpenChange={(open) => !open && dismiss()} onAgree={accept} />
  );
}
