import { useReducer, useEffect } from "react";
import { i18n } from "#src/i18n/auth.ts";
import { Trans } from "#src/i18n/trans.ts";
import { getRegion, subscribeRegion } from "#src/utils/session/index.ts";
import { AgreementInlineLink } from "./agreement-inline-link.tsx";
import { agreementLanguage } from "./agreements.ts";

const links = {
  terms: <AgreementInlineLink kind="terms-of-service" />,
  privacy: <AgreementInlineLink kind="privacy-policy" />,
  personalinfo: <AgreementInlineLink kind="personal-information-collection" />,
  iotprivacy: <AgreementInlineLink kind="iot-device-privacy" />,
  aifeature: <AgreementInlineLink kind="ai-feature-notice" />,
  thirdparty: <AgreementInlineLink kind="third-party-information-sharing" />,
};

/** Names every agreement that signing in requires, each as a link to its document. */
export function RequiredAgreementBody() {
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  useEffect(() => subscribeRegion(redraw), []);
  const language = agreementLanguage(getRegion());
  const t = i18n.getFixedT(language, "auth");
  const paragraphs = t("agreements.requiredBodyParagraphs", { returnObjects: true });
  return (
    <div lang={language} className="grid gap-3">
      {paragraphs.map((paragraph, at) => (
        <p key={paragraph}>
          <Trans t={t} i18nKey={`agreements.requiredBodyParagraphs.${at}` as never} components={links} />
        </p>
      ))}
    </div>
  );
}
