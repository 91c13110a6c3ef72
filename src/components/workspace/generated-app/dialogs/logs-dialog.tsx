import { RefreshCw, Wrench } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useDeviceBack } from "#src/components/ui/use-device-back.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { failureReason, type LocalServerClient } from "#src/services/local-server/index.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { LOG_LINES } from "../use-app-ai-fix.ts";

type Log = { deviceSn: string; name: string; text: string };

type GeneratedAppLogsDialogProps = {
  client: LocalServerClient | undefined;
  /** None closes the dialog. */
  app: DeviceApp | undefined;
  onClose: () => void;
  onFix: (app: DeviceApp, log: string) => void;
};

/** What an app has written down last, and the way to an agent with it. */
export function GeneratedAppLogsDialog({ client, app, onClose, onFix }: GeneratedAppLogsDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [reads, setReads] = useState(0);
  const readAgain = () => setReads((before) => before + 1);
  const [log, setLog] = useState<Log>();
  const own = app && client && log?.name === app.name && log.deviceSn === client.deviceSn ? log : undefined;
  return (
    <Modal
      bodyClassName="pt-3"
      open={app !== undefined}
      onClose={onClose}
      width="max-w-180"
      title={app && t("apps:logs.title", { name: titleOf(app) })}
      footer={
        <>
          <Button variant="outline" size="dialog" onClick={readAgain}>
            <RefreshCw aria-hidden className="size-4" strokeWidth={1.75} />
            {t("apps:logs.refresh")}
          </Button>
          <Button size="dialog" disabled={!own} onClick={() => app && own && onFix(app, own.text)}>
            <Wrench aria-hidden className="size-4" strokeWidth={1.75} />
            {t("apps:page.fix")}
          </Button>
        </>
      }
    >
      {app && client && (
        <LogsBody
          key={`${client.deviceSn} ${app.name} ${reads}`}
          client={client}
          name={app.name}
          onRead={setLog}
          onRetry={readAgain}
        />
      )}
    </Modal>
  );
}

/** What went wrong last stands there last. */
const showEnd = (log: HTMLElement | null) => log?.scrollTo({ top: log.scrollHeight });

type LogsBodyProps = { client: LocalServerClient; name: string; onRead: (log: Log) => void; onRetry: () => void };

function LogsBody({ client, name, onRead, onRetry }: LogsBodyProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [answer, setAnswer] = useState<{ text?: string; error?: string }>();
  const onOpen = useEffectEvent((isOver: () => boolean) =>
    client
      .getNasAppLogs(name, LOG_LINES)
      .then(
        (text) => ({ text }),
        (error: unknown) => ({ error: failureReason(error) }),
      )
      .then((read) => {
        if (isOver()) return undefined;
        if ("text" in read) onRead({ deviceSn: client.deviceSn, name, text: read.text });
        return setAnswer(read);
      }),
  );
  useDeviceBack(() => {
    if (answer?.error !== undefined) onRetry();
  });
  useEffect(() => {
    const { isOver, end } = ownLife();
    void onOpen(isOver);
    return end;
  }, []);
  if (!answer) return <SkeletonText lines={6} />;
  if (answer.error !== undefined) return <p role="alert">{t("apps:logs.error", { message: answer.error })}</p>;
  if (!answer.text?.trim()) return <p>{t("apps:logs.empty")}</p>;
  return (
    <pre
      ref={showEnd}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by key
      tabIndex={0}
      className="max-h-[60vh] overflow-y-auto rounded-control bg-code p-3.5 font-mono text-[0.75rem]/5 wrap-anywhere whitespace-pre-wrap text-primary"
    >
      {answer.text}
    </pre>
  );
}
