import { useLocation, useRouter } from "@tanstack/react-router";
import { useEffect } from "react";
import {
  CLEAR_INTEGRATION_SETTINGS_SEARCH,
  type IntegrationSettingsTarget,
  parseIntegrationSettingsTarget,
} from "#shared/integration-settings.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/index.ts";
import { desktop, isDetachedChat } from "#src/utils/desktop.ts";

const ANSWER_MS = 5000;

/** An address search without any integration that is to be set up. */
const withoutTarget = (search: object): Record<string, unknown> =>
  Object.fromEntries(Object.entries(search).filter(([name]) => !CLEAR_INTEGRATION_SETTINGS_SEARCH.has(name)));

/** The same text for the same target. */
function targetIn(search: unknown): string | null {
  const target = parseIntegrationSettingsTarget(search);
  return target && JSON.stringify(target);
}

/** Settings of integrations open in the main window only; a detached chat hands the wish over to it. */
export function useIntegrationSettingsHandoff(): void {
  const router = useRouter();
  const isDetached = isDetachedChat();
  const wanted = useLocation({ select: ({ search }) => (isDetached ? targetIn(search) : null) });

  useEffect(() => {
    if (isDetached) return;
    return desktop()?.window?.onIntegrationSettings?.((value) => {
      const target = parseIntegrationSettingsTarget(value);
      if (!target) return;
      const search = (current: object): Record<string, unknown> => ({ ...withoutTarget(current), ...target });
      void router.navigate({ to: ".", search });
    });
  }, [isDetached, router]);

  useEffect(() => {
    if (!wanted) return;
    let isAsked = true;
    const end = (isOpened: boolean) => {
      if (!isAsked) return;
      isAsked = false;
      clearTimeout(timer);
      if (!isOpened) notify.error(t("profile:integrationOpenFailed"));
      const clear = (search: object) => (targetIn(search) === wanted ? withoutTarget(search) : { ...search });
      void router.navigate({ to: ".", replace: true, search: clear });
    };
    const timer = setTimeout(() => end(false), ANSWER_MS);
    const ask = async () => {
      await Promise.resolve();
      if (!isAsked) return;
      const target = JSON.parse(wanted) as IntegrationSettingsTarget;
      end((await desktop()?.window?.openIntegrationSettings?.(target)) === true);
    };
    ask().catch(() => end(false));
    return () => {
      isAsked = false;
      clearTimeout(timer);
    };
  }, [wanted, router]);
}
