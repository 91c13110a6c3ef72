import { ArrowLeft } from "lucide-react";
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { useLookAgain } from "#src/hooks/use-look-again.ts";
import { LongText } from "#src/components/workspace/chat-content/long-text.tsx";
import { Spinner } from "./spinner.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { LIVE_LOG, type SourceTreeFile } from "#src/services/apps/beside/source.ts";
import {
  fetchAppSourceFileContent,
  fetchAppVersionFileContent,
  type SourceOf,
} from "#src/services/apps/beside/versions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { useAnswer } from "./use-answer.ts";

const LOG_LINES = 500;
const LOG_EVERY_MS = 4000;

type SourceTextProps = { text: string; className?: string; isLog?: boolean };

/** A text as it was written. A log shows its newest lines, and stays with them. */
export function SourceText({ text, className, isLog = false }: SourceTextProps) {
  const box = useRef<HTMLPreElement>(null);
  const isAtEnd = useRef(true);
  const onText = useEffectEvent((shown: string) => {
    if (shown && isLog && isAtEnd.current) box.current?.scrollTo({ top: box.current.scrollHeight });
  });
  useLayoutEffect(() => onText(text), [text]);
  return (
    <pre
      ref={box}
      // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by key
      tabIndex={0}
      className={cn(
        "overflow-auto rounded-control bg-code px-3 py-2 font-mono text-[0.75rem]/5 text-secondary",
        className,
      )}
      onScroll={({ currentTarget: { scrollTop, clientHeight, scrollHeight } }) => {
        isAtEnd.current = scrollTop + clientHeight > scrollHeight - 24;
      }}
    >
      {text ? <LongText text={text} isCode /> : " "}
    </pre>
  );
}

type FileViewProps = {
  client: LocalServerClient;
  of: SourceOf;
  file: SourceTreeFile;
  /** An earlier version; the files as they are now when absent. */
  commit: string | undefined;
  onBack: () => void;
};

/** One file of an app. */
export function FileView({ client, of, file, commit, onBack }: FileViewProps) {
  const { t } = useTranslation(["common", "apps"]);
  const back = useRef<HTMLButtonElement>(null);
  useEffect(() => back.current?.focus(), []);
  const isLog = file.group === "logs";
  const isTail = isLog && "app" in of && file.groupPath === LIVE_LOG;
  const [looks, setLooks] = useState(0);
  useLookAgain(isTail && LOG_EVERY_MS, () => setLooks((before) => before + 1));
  const key = `${client.deviceSn} ${JSON.stringify(of)} ${commit} ${file.path}`;
  const [last, setLast] = useState<string>();
  const { value, hasFailed } = useAnswer(`${key} ${looks}`, async () => {
    if (isTail) return client.getNasAppLogs(of.app, LOG_LINES);
    const { content } =
      commit !== undefined && !isLog && "app" in of
        ? await fetchAppVersionFileContent(client, of.app, commit, file.groupPath)
        : await fetchAppSourceFileContent(client, of, file.group, file.groupPath);
    return content;
  });
  if (value !== undefined && value !== last) setLast(value);
  const text = value ?? last;
  return (
    <div className="flex min-h-0 flex-1 flex-col px-4 pb-4">
      <div className="flex h-12 shrink-0 items-center gap-2">
        <IconTooltipButton
          ref={back}
          label={t("apps:files.back")}
          className="-ml-1.5 grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary"
          onClick={onBack}
        >
          <ArrowLeft aria-hidden className="size-4" strokeWidth={1.75} />
        </IconTooltipButton>
        <h3 title={file.path} className="min-w-0 flex-1 truncate text-small font-medium">
          {file.path}
        </h3>
        <span className="shrink-0 text-caption text-tertiary tabular-nums">{formatBytes(file.size)}</span>
      </div>
      {text === "" && isLog ? (
        <p className="text-footnote text-secondary">{t("apps:logs.empty")}</p>
      ) : text !== undefined ? (
        <SourceText text={text} isLog={isLog} className="min-h-0 flex-1" />
      ) : hasFailed ? (
        <p role="alert" className="text-footnote text-secondary">
          {t("apps:files.failed")}
        </p>
      ) : (
        <Spinner className="m-2 size-4" />
      )}
    </div>
  );
}
