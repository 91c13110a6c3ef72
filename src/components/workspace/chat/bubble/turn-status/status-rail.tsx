import { LoaderCircle } from "lucide-react";
import { Mark } from "#src/components/ui/mark.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import { ChatUxPaintMarker } from "../../motion/paint-marker.tsx";
import { ChatShimmerText } from "../../motion/shimmer.tsx";
import type { TurnStatusRail } from "./rail.ts";

const LABELS = {
  preparing: "turnStatus.preparing",
  accepted_waiting: "turnStatus.acceptedWaiting",
  recovering: "turnStatus.recovering",
  confirmed_thinking: "turnStatus.working",
} as const;

/** Says what becomes of a message, until its turn shows that itself. */
export function ChatTurnStatusRail({ model }: { model: TurnStatusRail }) {
  const { t } = useTranslation("chat");
  const { phase, turnId, convId, reason } = model;
  const label = t(LABELS[phase]);
  const isWorking = phase === "confirmed_thinking";
  return (
    <div
      role="status"
      aria-label={label}
      data-testid="chat-turn-status-rail"
      data-feedback-phase={phase}
      data-feedback-reason={reason}
      className="flex min-h-9.5 items-center pb-6"
    >
      <ChatUxPaintMarker
        kind={isWorking ? "confirmed_thinking_paint" : "first_feedback_paint"}
        turnId={turnId}
        sessionId={convId}
      />
      {isWorking ? (
        <span
          key={phase}
          className="motion-fade flex h-9.5 items-center gap-2.5 px-(--column-inset) text-body text-secondary"
        >
          <span data-agent-working-logo="" className="grid size-4 place-items-center">
            <Mark state="working" />
          </span>
          <ChatShimmerText active>{label}</ChatShimmerText>
        </span>
      ) : (
        <span
          key={phase}
          className="motion-fade flex h-9.5 items-center gap-2.5 rounded-bubble rounded-bl-lg bg-fill pr-4 pl-(--column-inset) text-footnote text-tertiary"
        >
          <LoaderCircle className="motion-turn size-3.5" strokeWidth={1.75} aria-hidden />
          {label}
        </span>
      )}
    </div>
  );
}
