import { useEffect } from "react";
import { useTranslation } from "#src/i18n/auth.ts";
import { reportWechatCallback } from "#src/services/account/social/index.ts";

/** What WeChat's page leads to in a plain browser. The window that opened it goes on from here. */
export function WechatCallback() {
  const { t } = useTranslation("auth");
  useEffect(reportWechatCallback, []);
  return (
    <p role="status" className="grid h-full place-items-center text-small text-secondary">
      {t("wechat.callbackComplete")}
    </p>
  );
}
