import { useNavigate } from "@tanstack/react-router";
import { WechatAuthorizationError } from "#shared/wechat-authorization.ts";
import { useTranslation } from "#src/i18n/auth.ts";
import {
  authorizeWechat,
  beginWechatSignIn,
  cancelWechatAuthorization,
  WechatAuthError,
} from "#src/services/account/social/index.ts";
import { isQuiet, type SignIn } from "../sign-in/use-sign-in.ts";
import { ProviderButton } from "./provider-button.tsx";
import { WechatIcon } from "./provider-icons.tsx";

type WechatSignInProps = {
  signIn: SignIn;
  onSignedIn: (method: "wechat") => Promise<void>;
  redirectTo: string | undefined;
};

/** Signing in with WeChat. Who comes for the first time names a phone number on the next page. */
export function WechatSignIn({ signIn, onSignedIn, redirectTo }: WechatSignInProps) {
  const { t } = useTranslation("auth");
  const navigate = useNavigate();
  const failureOf = (error: unknown): string => {
    if (error instanceof WechatAuthError) return error.message;
    const isMissing = error instanceof WechatAuthorizationError && error.code === "NOT_CONFIGURED";
    return t(isMissing ? "wechat.errors.unavailable" : "wechat.errors.failed");
  };
  const start = () => {
    const action = async () => {
      try {
        const begun = await beginWechatSignIn(await authorizeWechat());
        if (begun.status === "authenticated") return await onSignedIn("wechat");
        await navigate({ to: "/wechat-phone", search: { flow: begun.id, ...(redirectTo && { redirectTo }) } });
      } catch (error) {
        const isCancelled = error instanceof WechatAuthorizationError && error.code === "CANCELLED";
        if (!isCancelled && !isQuiet(error)) signIn.setFault({ at: "all", text: failureOf(error) });
      }
    };
    void signIn.runLoginAction("wechat", action, cancelWechatAuthorization);
  };
  return (
    <ProviderButton
      icon={<WechatIcon className="size-4.5" />}
      label={t("social.wechat")}
      waiting={t("social.waitingForWechat")}
      isWaiting={signIn.work === "wechat"}
      onStart={start}
      onCancel={cancelWechatAuthorization}
    />
  );
}
