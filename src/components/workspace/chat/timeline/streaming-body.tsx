import { Brain, LoaderCircle } from "lucide-react";
import { type ReactNode, useMemo, useState } from "react";
import { useTranslation } from "#src/i18n/chat.ts";
import { readableThought } from "#src/utils/chat/timeline/views/thinking.ts";
import { extractThinkBlock } from "#src/utils/chat-text/think-block.ts";
import { SoftRevealText } from "../../chat-content/markdown/soft-reveal.tsx";
import { FoldPresence } from "../motion/fold.tsx";
import { ReplyText } from "./reply-text.tsx";
import { StepIcon, StepRow } from "./step-row.tsx";
import { useStreamingResetVersion, useStreamingText } from "./streaming-text.ts";

type Streaming = {
  messageId: string;
  /** The text as long as none is streaming. */
  fallback?: string | undefined;
  /** Reports that this has reached the screen. */
  paintMarker?: ReactNode;
  softReveal?: { scope: string; active: boolean } | undefined;
};

type StreamingBodyMarkdownProps = Streaming & {
  streaming?: boolean;
  suppressTables?: boolean;
  agentId?: string | undefined;
};

/** The text of a reply whose steps don't carry it, as older devices send it. */
export function StreamingBodyMarkdown({
  messageId,
  fallback = "",
  streaming = true,
  suppressTables,
  agentId,
  paintMarker,
  softReveal,
}: StreamingBodyMarkdownProps) {
  const live = useStreamingText(messageId, fallback);
  const resets = useStreamingResetVersion(messageId, softReveal?.scope, streaming && softReveal?.active === true);
  return (
    <ReplyText
      raw={streaming ? live : fallback}
      streaming={streaming}
      agentId={agentId}
      suppressTables={suppressTables}
      softReveal={softReveal}
      resets={resets}
      paintMarker={paintMarker}
    />
  );
}

/** Reasoning that older backends send inside the answer. */
export function StreamingInlineThinking({ messageId, fallback = "", paintMarker, softReveal }: Streaming) {
  const { t } = useTranslation("chat");
  const [open, setOpen] = useState(true);
  const raw = useStreamingText(messageId, fallback);
  const { thinking, inThinking } = useMemo(() => extractThinkBlock(raw), [raw]);
  const resets = useStreamingResetVersion(messageId, softReveal?.scope, softReveal?.active === true);
  if (!thinking) return null;
  return (
    <div className="py-1">
      {paintMarker}
      <StepRow expanded={open} onToggle={setOpen}>
        <StepIcon expandable expanded={open}>
          <Brain />
        </StepIcon>
        <span>{t("bubble.thinkingProcess")}</span>
        {inThinking && <LoaderCircle aria-hidden className="size-3.5 text-rest motion-turn" />}
      </StepRow>
      <FoldPresence open={open} level="detail">
        <p className="mb-2 ml-6.5 max-w-140 text-footnote wrap-anywhere whitespace-pre-wrap text-tertiary">
          <SoftRevealText
            className="chat-soft-reveal-thinking"
            text={readableThought(thinking)}
            scope={JSON.stringify([softReveal?.scope, resets])}
            structure=""
            active={open && inThinking && softReveal?.active === true}
          />
        </p>
      </FoldPresence>
    </div>
  );
}
