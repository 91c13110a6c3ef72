import { useEffect, useState } from "react";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { GhostButton, ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { AuthProxyError } from "#src/services/account/index.ts";
import { linkWechatIdentity, readWechatIdentity, unlinkWechatIdentity } from "#src/services/account/security/index.ts";
import { authorizeWechat, cancelWechatAuthorization } from "#src/services/account/social/index.ts";
import { settle, UnconfirmedError } from "#src/stores/account-security/index.ts";
import { WechatAuthorizationError } from "#shared/wechat-authorization.ts";
import { SessionBoundaryError, standingNow } from "#src/utils/session/index.ts";

type Operation = "bind" | "unbind";

const mutationErrorKeys = {
  SOCIAL_IDENTITY_ALREADY_IN_USE: "account.wechat.inUse",
  SOCIAL_ACCOUNT_LINKING_CONFLICT: "account.wechat.inUse",
  SOCIAL_LAST_SIGN_IN_METHOD: "account.wechat.lastWay",
} as const;

function failureKey(error: unknown, operation: Operation) {
  if (error instanceof WechatAuthorizationError && error.code === "NOT_CONFIGURED") return "account.wechat.unavailable";
  if (error instanceof UnconfirmedError) return "account.wechat.unconfirmed";
  const reason = error instanceof AuthProxyError ? error.reason : "";
  if (reason in mutationErrorKeys) return mutationErrorKeys[reason as keyof typeof mutationErrorKeys];
  return `account.wechat.${operation}Failed` as const;
}

const isQuiet = (error: unknown) =>
  error instanceof SessionBoundaryError || (error instanceof WechatAuthorizationError && error.code === "CANCELLED");

/** The WeChat with which the account's owner can sign in, too. */
export function WechatAccountRow() {
  const { t } = useTranslation("profile");
  const confirm = useConfirm();
  const { value: identity, hasFailed, retry, refresh } = useLoaded("wechat-identity", readWechatIdentity);
  const [operation, setOperation] = useState<Operation>();
  const [failure, setFailure] = useState<ReturnType<typeof failureKey>>();
  useEffect(() => cancelWechatAuthorization, []);

  const mutate = async (kind: Operation, change: (requireSame: () => void) => Promise<unknown>) => {
    if (operation) return;
    const { isOver, check } = standingNow();
    setOperation(kind);
    setFailure(undefined);
    try {
      await change(check);
      if (!isOver()) await refresh();
    } catch (error) {
      if (!isQuiet(error) && !isOver()) setFailure(failureKey(error, kind));
    } finally {
      setOperation(undefined);
    }
  };
  const link = () =>
    mutate("bind", async (requireSame) => {
      const code = await authorizeWechat();
      requireSame();
      await settle(
        () => linkWechatIdentity(code),
        async () => (await readWechatIdentity()) !== null,
      );
    });
  const unlink = async () => {
    const isSure = await confirm({
      title: t("account.wechat.unlinkTitle"),
      description: t("account.wechat.unlinkText"),
      confirmLabel: t("account.wechat.unlink"),
      cancelLabel: t("account.wechat.keep"),
      tone: "destructive",
    });
    if (!isSure) return;
    await mutate("unbind", () => settle(unlinkWechatIdentity, async () => (await readWechatIdentity()) === null));
  };

  const status = failure ? t(failure) : hasFailed && t("account.wechat.readFailed");
  return (
    <ProfileSettingRow
      label={t("account.wechat.title")}
      statusRole="alert"
      statusTone="error"
      status={status}
      value={
        identity === null ? t("account.wechat.none") : (identity?.display ?? (identity && t("account.wechat.linked")))
      }
      control={
        hasFailed ? (
          <GhostButton onClick={retry}>{t("identifier.tryAgain")}</GhostButton>
        ) : (
          identity !== undefined && (
            <GhostButton busy={operation !== undefined} onClick={() => void (identity ? unlink() : link())}>
              {t(identity ? "account.wechat.unlink" : "account.wechat.link")}
            </GhostButton>
          )
        )
      }
    />
  );
}
