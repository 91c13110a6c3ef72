import { Globe, Play } from "lucide-react";
import { useMemo } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/chat.ts";
import type { ToolRecord } from "#src/utils/chat/timeline/records.ts";
import {
  type RawToolDetail,
  isCutToolText,
  type ToolDetail,
  toolText,
} from "#src/utils/chat/timeline/views/tool-detail.ts";
import { resolveToolIconType } from "#src/utils/chat/timeline/views/tool-icon.ts";
import { LongText } from "../../chat-content/long-text.tsx";
import { ScrollRegion } from "./scroll-region.tsx";

const Code = ({ children, ...marks }: { children: string } & Record<`data-${string}`, string | boolean>) => (
  <pre className="font-mono text-caption leading-5 wrap-anywhere whitespace-pre-wrap" {...marks}>
    <LongText text={children} />
  </pre>
);

type ToolDetailPanelProps = {
  tool: ToolRecord;
  /** What the device says of the result. Without it the result itself shows. */
  detail: ToolDetail | undefined;
  raw: RawToolDetail | undefined;
  label: string;
  open: boolean;
  nested?: boolean | undefined;
};

/** What a call was asked, and what came of it. */
export function ToolDetailPanel({ tool, detail, raw, label, open, nested }: ToolDetailPanelProps) {
  const { t } = useTranslation("chat");
  const isCode = resolveToolIconType(tool.name) === "run-command";
  const { url, command, argumentDetail, output, lacksCameraScope, isCut } = raw ?? {};
  return (
    <div
      data-tool-detail-panel
      data-content-type={detail?.contentType}
      className={cn("mt-0.5 mb-2 rounded-control bg-code", nested ? "ml-6" : "ml-6.5")}
    >
      <ScrollRegion label={label} open={open} className="grid gap-2.5 px-3 py-2.5">
        {lacksCameraScope && (
          <p data-camera-task-scope-error className="text-footnote text-secondary">
            {t("cameraTaskScopeMissing")}
          </p>
        )}
        {isCut && !detail && (
          <p data-tool-detail-truncated className="text-caption text-tertiary">
            {t("activity.detailTruncated")}
          </p>
        )}
        {url && <BrowserTargetChip url={url} />}
        {(command ?? argumentDetail) && (
          <div className="grid gap-2 text-tertiary">
            {command && <Code data-tool-command-block>{command}</Code>}
            {argumentDetail && <Code>{argumentDetail}</Code>}
          </div>
        )}
        {detail ? (
          <Result detail={detail} isCode={isCode} />
        ) : (
          output && (
            <div className="text-secondary">
              <Code data-tool-output-block>{output}</Code>
            </div>
          )
        )}
      </ScrollRegion>
    </div>
  );
}

function Result({ detail, isCode }: { detail: ToolDetail; isCode: boolean }) {
  const { t } = useTranslation("chat");
  const { summary, contentTypeLabel, truncated, truncatedSize: size } = detail;
  const text = useMemo(() => toolText(summary), [summary]);
  const isCut = truncated || isCutToolText(summary);
  return (
    <div className="flow-root text-secondary">
      {(contentTypeLabel ?? isCut) && (
        <p
          className={cn(
            "flex flex-row-reverse justify-between gap-3 text-caption leading-5 text-tertiary",
            isCut ? "mb-1.5" : "float-right ml-3",
          )}
        >
          {contentTypeLabel && <span data-tool-detail-label>{contentTypeLabel}</span>}
          {isCut && (
            <span data-tool-detail-truncated data-truncated-size={size}>
              {size ? t("activity.detailTruncatedWithSize", { size }) : t("activity.detailTruncated")}
            </span>
          )}
        </p>
      )}
      {isCode ? (
        <Code>{text}</Code>
      ) : (
        <p className="text-footnote wrap-anywhere whitespace-pre-wrap">
          <LongText text={text} />
        </p>
      )}
    </div>
  );
}

const YOUTUBE = /^(?:[\w-]+\.)*(?:youtube\.com|youtu\.be)$/i;

/** An address that a call opened. It isn't a link: the agent was there, the user needn't go. */
function BrowserTargetChip({ url }: { url: string }) {
  const host = URL.parse(url)?.hostname ?? "";
  const Icon = YOUTUBE.test(host) ? Play : Globe;
  return (
    <span data-tool-url-chip title={url} className="flex min-w-0 items-center gap-1.5 text-footnote text-tertiary">
      <Icon aria-hidden className={Icon === Play ? "size-3.5 shrink-0 text-error" : "size-3.5 shrink-0"} />
      <span className="truncate">{url}</span>
    </span>
  );
}
