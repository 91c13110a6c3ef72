import { Globe, Laptop, Smartphone } from "lucide-react";
import { useState } from "react";
import { Badge } from "#src/components/ui/badge.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { t as say, useTranslation } from "#src/i18n/profile.ts";
import {
  type AccountSession,
  listAccountSessions,
  normalizeAccountSessionError,
  revokeAccountSession,
} from "#src/services/account/security/index.ts";
import { settle } from "#src/stores/account-security/index.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { SessionBoundaryError } from "#src/utils/session/index.ts";
import { formatAccountSessionTime, isActiveNow } from "./date-time.ts";
import { loginRecordRegionLabel } from "./region-label.ts";
import { SignInRow } from "./sign-in-row.tsx";

const icons = { ios: Smartphone, android: Smartphone, web: Globe };
const platformOf = ({ device }: AccountSession) => device.platform?.toLowerCase() ?? "";

function accountSessionTitle(session: AccountSession): string {
  const { device, application } = session;
  if (device.label) return device.label;
  const platform = platformOf(session);
  const known = platform in icons ? say(`profile:security.clients.${platform as keyof typeof icons}`) : device.platform;
  return (
    [application, known, device.appVersion].filter(Boolean).join(" · ") || say("profile:security.devicesUnknownDevice")
  );
}

/** Several browsers of one computer differ in nothing else. */
const sinceText = ({ createdAt }: AccountSession): string | undefined =>
  createdAt && say("profile:security.devicesSince", { when: formatAccountSessionTime(createdAt) });

export const LoginDevicesPage = () => (
  <SubViewLayout>
    <SignedInDevices />
  </SubViewLayout>
);

/** Where the account is signed in, and an end to each of them. */
export function SignedInDevices({ title }: { title?: string }) {
  const { t } = useTranslation("profile");
  const confirm = useConfirm();
  const { value, hasFailed, retry, refresh } = useLoaded("account-sessions", listAccountSessions);
  const [ending, setEnding] = useState<string>();

  const end = async (session: AccountSession, device: string) => {
    const isSure = await confirm({
      title: t("security.devicesRevokeTitle", { device }),
      description: [sinceText(session), t("security.devicesRevokeText")].filter(Boolean).join(" · "),
      confirmLabel: t("security.devicesRevokeAction"),
      cancelLabel: t("security.devicesKeep"),
      tone: "destructive",
    });
    if (!isSure || ending) return;
    setEnding(session.id);
    const { markSessionExpired } = useAuthStore.getState();
    try {
      await settle(
        async () => {
          const { currentSessionRevoked } = await revokeAccountSession(session.id);
          if (currentSessionRevoked) markSessionExpired("account session revoke ended this one");
        },
        async () => !(await listAccountSessions()).sessions.some(({ id }) => id === session.id),
      );
      retry();
    } catch (error) {
      if (error instanceof SessionBoundaryError) return;
      console.warn("[security] account session revoke failed:", error);
      const { category } = normalizeAccountSessionError(error);
      if (category === "auth-terminal") markSessionExpired("account session revoke auth terminal");
      else if (category === "already-gone") retry();
      else {
        notify.error(t("security.devicesRevokeFailed"));
        void refresh();
      }
    } finally {
      setEnding(undefined);
    }
  };

  return (
    <>
      {hasFailed ? (
        <DataUnavailableState availability="failed" message={t("security.devicesLoadFailed")} onAction={retry} />
      ) : !value ? (
        <SkeletonText lines={4} />
      ) : (
        <>
          <p className="text-small text-secondary">
            {t(value.sessions.length ? "security.devicesText" : "security.devicesEmpty")}
          </p>
          {value.sessions.length > 0 && (
            <InfoPanel title={title}>
              <ul aria-label={t("security.loginDevices")}>
                {value.sessions.map((session) => {
                  const title = accountSessionTitle(session);
                  return (
                    <AccountSessionRow
                      key={session.id}
                      session={session}
                      title={title}
                      busy={ending !== undefined}
                      isEnding={ending === session.id}
                      onRevoke={() => void end(session, title)}
                    />
                  );
                })}
              </ul>
            </InfoPanel>
          )}
          {value.sources.some(({ ok }) => !ok) && (
            <p role="status" className="text-footnote text-warning">
              {t("security.devicesPartial")}
            </p>
          )}
        </>
      )}
    </>
  );
}

type RowProps = { session: AccountSession; title: string; busy: boolean; isEnding: boolean; onRevoke: () => void };

function AccountSessionRow({ session, title, busy, isEnding, onRevoke }: RowProps) {
  const { t } = useTranslation("profile");
  const { lastActiveAt, expiresAt, region, ipMasked, isCurrent } = session;
  const platform = platformOf(session);
  const Icon = platform in icons ? icons[platform as keyof typeof icons] : Laptop;
  const isActive = isCurrent || isActiveNow(lastActiveAt);
  const active = isActive
    ? t("security.devicesActiveNow")
    : lastActiveAt && t("security.devicesActive", { when: formatAccountSessionTime(lastActiveAt) });
  const since = sinceText(session);
  const expires = expiresAt && t("security.devicesExpires", { when: formatAccountSessionTime(expiresAt) });
  return (
    <SignInRow
      icon={<Icon />}
      title={title}
      badge={isCurrent && <Badge variant="secondary">{t("security.devicesCurrentBadge")}</Badge>}
      lines={[
        [active, since].filter(Boolean).join(" · "),
        [expires, loginRecordRegionLabel(region), ipMasked].filter(Boolean).join(" · "),
      ]}
      control={
        !isCurrent && (
          <Button
            variant="ghost"
            size="sm"
            aria-label={t("security.devicesRevokeNamed", { device: title })}
            busy={isEnding}
            disabled={busy && !isEnding}
            onClick={onRevoke}
          >
            {t("security.devicesRevokeAction")}
          </Button>
        )
      }
    />
  );
}
