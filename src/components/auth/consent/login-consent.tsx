import { useId, useState } from "react";
import "#src/i18n/onboarding.ts";
import { Trans } from "#src/i18n/trans.ts";
import { AgreementInlineLink } from "#src/components/profile/account/agreements/agreement-inline-link.tsx";
import { AgreementListModal } from "#src/components/profile/account/agreements/agreement-list-modal.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { SentenceButton } from "#src/components/ui/sentence-button.tsx";

type DesktopLoginConsentProps = {
  checked: boolean;
  /** Without it only the sentence shows. */
  onChange?: (checked: boolean) => void;
};

/** What signing in agrees to. */
export function DesktopLoginConsent({ checked, onChange }: DesktopLoginConsentProps) {
  const id = useId();
  const [isListOpen, setListOpen] = useState(false);
  // Not within the sentence: a click in the list must never agree to anything.
  const list = <AgreementListModal open={isListOpen} onClose={() => setListOpen(false)} />;
  const sentence = (
    <span id={id}>
      <Trans
        ns="onboarding"
        i18nKey="desktopUi.agreement"
        components={{
          terms: <AgreementInlineLink kind="terms-of-service" />,
          privacy: <AgreementInlineLink kind="privacy-policy" />,
          ai: <AgreementInlineLink kind="ai-feature-notice" />,
          all: <SentenceButton onPress={() => setListOpen(true)} />,
        }}
      />
    </span>
  );
  if (!onChange)
    return (
      <>
        <p className="text-center text-footnote text-secondary">{sentence}</p>
        {list}
      </>
    );
  return (
    <div className="flex gap-2.5 text-footnote text-secondary">
      <Checkbox
        className="mt-0.5"
        aria-labelledby={id}
        checked={checked}
        onCheckedChange={(now) => onChange(now === true)}
      />
      {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- the box beside it is the control */}
      <span
        // Chinese lines would else break within the name of an agreement.
        className="cursor-pointer break-keep wrap-anywhere"
        onClick={(event) => {
          if (!(event.target as Element).closest("[role=button]")) onChange(!checked);
        }}
      >
        {sentence}
      </span>
      {list}
    </div>
  );
}
