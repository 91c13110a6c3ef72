import { LoaderCircle, Mic, Square } from "lucide-react";
import { type PointerEvent, useEffect, useRef } from "react";
import { useTranslation } from "#src/i18n/onboarding.ts";
import type { GuideVoice, VoiceState } from "#src/stores/guide/voice.ts";
import { cn } from "../../ui/class-names.ts";
import { IconTooltipButton } from "../../ui/icon-tooltip.tsx";

/** A longer press speaks only as long as it lasts. */
const HOLD_MS = 350;
/** So far away nobody lets go by accident. */
const CANCEL_DISTANCE = 72;

/** Undefined for a short press. */
export type HoldGesture = "record" | "cancel" | undefined;

type MicrophoneProps = {
  voice: GuideVoice;
  status: VoiceState["status"];
  disabled: boolean;
  onHold: (hold: HoldGesture) => void;
  onCancel: () => void;
};

/** Press once to speak and once to end, or hold it while you speak and move away to cancel. Escape cancels, too. */
export function GuideMicrophone({ voice, status, disabled, onHold, onCancel }: MicrophoneProps) {
  const { t } = useTranslation("onboarding");
  const press = useRef<{ at: number; x: number; y: number; isFirst: boolean }>(null);
  const isOpen = status === "recording" || status === "starting";
  const toggle = () => {
    if (isOpen) voice.commit();
    else void voice.listen();
  };
  useEffect(() => {
    if (!isOpen) return undefined;
    const stop = (event: KeyboardEvent) => {
      if (event.key !== "Escape") return;
      voice.cancel();
      onCancel();
    };
    addEventListener("keydown", stop);
    return () => removeEventListener("keydown", stop);
  }, [isOpen, voice, onCancel]);

  const gestureOf = ({ clientX, clientY }: PointerEvent): HoldGesture => {
    const begun = press.current;
    if (!begun?.isFirst || performance.now() - begun.at < HOLD_MS) return undefined;
    return Math.hypot(clientX - begun.x, clientY - begun.y) > CANCEL_DISTANCE ? "cancel" : "record";
  };
  const letGo = (event: PointerEvent) => {
    const hold = gestureOf(event);
    const isFirst = press.current?.isFirst;
    press.current = null;
    onHold(undefined);
    if (hold === "cancel") {
      voice.cancel();
      onCancel();
    } else if (hold === "record" || isFirst === false) voice.commit();
  };
  const Icon = status === "transcribing" ? LoaderCircle : status === "recording" ? Square : Mic;
  return (
    <IconTooltipButton
      type="button"
      label={t(isOpen ? "conversation.voice.stop" : "conversation.voice.start")}
      aria-pressed={isOpen}
      disabled={disabled && status === "idle"}
      busy={status === "transcribing"}
      className="grid size-9 shrink-0 cursor-pointer touch-none place-items-center rounded-control text-dusk-text transition-colors hover:bg-dusk-text/10 disabled:cursor-default disabled:opacity-50 [&>svg]:size-4.5 [&>svg]:stroke-[1.75]"
      // Keys press it without a pointer.
      onClick={({ detail }) => detail === 0 && toggle()}
      onPointerDown={(event) => {
        if (event.button !== 0) return;
        event.currentTarget.setPointerCapture(event.pointerId);
        const begun = { at: performance.now(), x: event.clientX, y: event.clientY, isFirst: !isOpen };
        press.current = begun;
        if (isOpen) return;
        void voice.listen();
        setTimeout(() => {
          if (press.current !== begun) return;
          voice.hold();
          onHold("record");
        }, HOLD_MS);
      }}
      onPointerMove={(event) => press.current?.isFirst && onHold(gestureOf(event))}
      onPointerUp={letGo}
      onPointerCancel={() => {
        press.current = null;
        onHold(undefined);
        voice.cancel();
      }}
    >
      <Icon
        className={cn(status === "transcribing" && "motion-turn", status === "recording" && "scale-75 fill-current")}
      />
    </IconTooltipButton>
  );
}
