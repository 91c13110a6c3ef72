import { Globe, Link, Monitor, MonitorSmartphone, Smartphone, Terminal } from "lucide-react";
import type { ReactNode } from "react";
import { Badge } from "#src/components/ui/badge.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { SubViewLayout } from "#src/components/ui/settings/sub-view-layout.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { t as say, useTranslation } from "#src/i18n/profile.ts";
import { type ListedLogin, listLoginRecords, LoginRecordsUnsupportedError } from "#src/services/account/index.ts";
import { formatSecurityDateTime } from "./date-time.ts";
import { loginRecordRegionLabel } from "./region-label.ts";
import { SignInRow } from "./sign-in-row.tsx";

const SHOWN = { count: 50, days: 30 };

const methods = ["password", "email_code", "sms_code", "google", "apple", "wechat", "dev"] as const;
const platforms = ["ios", "android", "web", "macos", "windows", "linux"] as const;
const isIn = <Word extends string>(words: readonly Word[], word: string | undefined): word is Word =>
  words.includes(word as Word);

function loginRecordMethodLabel(method: string | undefined): string | undefined {
  return method && say(`profile:security.methods.${isIn(methods, method) ? method : "other"}`);
}

function loginRecordClientLabel({ client_type, client_name, platform }: ListedLogin): string | undefined {
  const [type, system] = [client_type?.toLowerCase(), platform?.toLowerCase()];
  if (type === "external") return client_name ?? say("profile:security.clients.external");
  if (type === "dev") return say("profile:security.clients.dev");
  if (isIn(platforms, system)) return say(`profile:security.clients.${system}`);
  if (type === "web") return say("profile:security.clients.web");
  return type === "mobile_app" ? say("profile:security.clients.mobile_app") : undefined;
}

function loginRecordIcon({ client_type, platform }: ListedLogin): ReactNode {
  const [type, system] = [client_type?.toLowerCase(), platform?.toLowerCase()];
  // The application signs in like a page; what it runs on tells more.
  if (isIn(["macos", "windows", "linux"], system)) return <Monitor />;
  if (system === "web" || type === "web") return <Globe />;
  if (type === "external") return <Link />;
  if (type === "dev") return <Terminal />;
  return isIn(["ios", "android"], system) || type === "mobile_app" ? <Smartphone /> : <MonitorSmartphone />;
}

/** A cloud without such a list isn't a failure. */
const load = () =>
  listLoginRecords().catch((error: unknown) => {
    if (error instanceof LoginRecordsUnsupportedError) return "unsupported" as const;
    throw error;
  });

/** Who has signed in to the account lately, or has tried to. */
export function LoginHistoryPage() {
  const { t } = useTranslation("profile");
  const { value, hasFailed, retry } = useLoaded("login-records", load);
  return (
    <SubViewLayout>
      {hasFailed ? (
        <DataUnavailableState availability="failed" message={t("security.historyLoadFailedTitle")} onAction={retry} />
      ) : !value ? (
        <SkeletonText lines={5} />
      ) : value === "unsupported" ? (
        <EmptyState icon={Globe} title={t("security.historyUnsupportedTitle")} />
      ) : value.length === 0 ? (
        <EmptyState icon={Globe} title={t("security.historyEmptyTitle")} />
      ) : (
        <>
          <InfoPanel>
            <ul aria-label={t("security.loginHistory")}>
              {value.map((record) => (
                <LoginRecordRow key={record.id} record={record} />
              ))}
            </ul>
          </InfoPanel>
          <p className="text-footnote text-tertiary">{t("security.historyCapNotice", SHOWN)}</p>
        </>
      )}
    </SubViewLayout>
  );
}

function LoginRecordRow({ record }: { record: ListedLogin }) {
  const { t } = useTranslation("profile");
  const client = loginRecordClientLabel(record);
  const hasFailed = record.result !== "success";
  const title =
    record.device_name ??
    record.device_model ??
    t(client ? "security.historyDeviceUnavailable" : "security.historyUnknownDevice");
  const when = record.created_at && formatSecurityDateTime(record.created_at);
  const region = loginRecordRegionLabel(record.region);
  const chips = [
    loginRecordMethodLabel(record.login_method),
    record.ip_masked && t("security.historyIp", { ip: record.ip_masked }),
    region && t("security.historyRegion", { region }),
  ];
  return (
    <SignInRow
      icon={loginRecordIcon(record)}
      title={title}
      badge={hasFailed && <Badge variant="destructive">{t("security.historyResultFailed")}</Badge>}
      lines={[
        [when, client ?? t("security.historyInfoMissing")].filter(Boolean).join(" · "),
        chips.filter(Boolean).join(" · "),
      ]}
      problem={hasFailed ? record.failure_reason : undefined}
    />
  );
}
