import { ArrowUp } from "lucide-react";
import { type FormEvent, useCallback, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { useTranslation } from "#src/i18n/onboarding.ts";
import { GUIDE_DRAFT } from "#src/stores/guide/entry.ts";
import type { GuideVoice } from "#src/stores/guide/voice.ts";
import { Button } from "../../ui/button.tsx";
import { cn } from "../../ui/class-names.ts";
import { setComposerText, useComposerText } from "../../workspace/chat/composer/composer-text.ts";
import { microphoneSettings } from "#src/services/page/microphone-settings.ts";
import { GuideMicrophone, type HoldGesture } from "./microphone.tsx";
import { GuideVoiceWaveform } from "./waveform.tsx";

const LONGEST_ANSWER = 2000;

type AnswerFieldProps = {
  voice: GuideVoice;
  /** The assistant waits for an answer. */
  isWaiting: boolean;
  onSend: (answer: string) => void;
};

/** Where the user answers, aloud or by typing. */
export function AnswerField({ voice, isWaiting, onSend }: AnswerFieldProps) {
  const { t } = useTranslation(["onboarding", "common"]);
  const draft = useComposerText(GUIDE_DRAFT);
  const { status, heard, trouble } = useStore(voice.store);
  const settings = microphoneSettings();
  const [hold, setHold] = useState<HoldGesture>();
  const [isCancelled, setCancelled] = useState(false);
  const field = useRef<HTMLInputElement>(null);
  const isListening = status === "recording" || status === "starting";
  const cancel = useCallback(() => setCancelled(true), []);
  // Whoever types as soon as the question is there writes into the field.
  useLayoutEffect(() => {
    if (isWaiting) field.current?.focus();
  }, [isWaiting]);
  if (isCancelled && isListening) setCancelled(false);

  const label = (() => {
    if (isCancelled) return t("conversation.voice.cancelled");
    if (hold === "cancel") return t("conversation.holdToTalk.cancel");
    if (status === "starting") return t("conversation.voice.preparing");
    if (hold === "record") return t("conversation.holdToTalk.release");
    if (status === "recording") return t("conversation.voice.recording");
    return status === "transcribing" ? t("conversation.voice.transcribing") : "";
  })();
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSend(draft);
  };
  return (
    <>
      <form
        className={cn(
          "relative mt-7 flex h-14 items-center gap-3 rounded-composer border border-dusk-text/25 bg-dusk-ground/50 pr-2.5 pl-4 transition-shadow",
          isListening ? "border-lamp ring-4 ring-lamp/15" : "focus-within:border-dusk-text/60",
        )}
        onSubmit={submit}
      >
        {isListening && (
          <span className="text-lamp">
            <GuideVoiceWaveform isActive={status === "recording"} loudness={voice.level} />
          </span>
        )}
        <input
          ref={field}
          dir="auto"
          aria-label={t("guide.answer")}
          placeholder={heard || label || t("guide.placeholder")}
          maxLength={LONGEST_ANSWER}
          readOnly={!isWaiting}
          value={draft}
          className="h-full min-w-0 flex-1 bg-transparent text-body text-ellipsis outline-none placeholder:text-dusk-text-quiet"
          onChange={({ target }) => {
            // Whoever begins to type has heard enough.
            voice.giveWay();
            voice.silence();
            setCancelled(false);
            setComposerText(GUIDE_DRAFT, target.value, true);
          }}
        />
        <GuideMicrophone voice={voice} status={status} disabled={!isWaiting} onHold={setHold} onCancel={cancel} />
        {draft.trim() && (
          <Button
            type="submit"
            variant="ghost"
            size="icon"
            className="text-dusk-text hover:bg-dusk-text/10"
            aria-label={t("guide.send")}
            disabled={!isWaiting}
          >
            <ArrowUp />
          </Button>
        )}
      </form>
      <p role="status" className="sr-only">
        {label}
      </p>
      {trouble && (
        <p role="alert" className="mt-3 flex flex-wrap items-center gap-3 text-small text-dusk-text">
          {t(`conversation.voice.${trouble}`)}
          {trouble === "denied" && settings && (
            <Button variant="outline" size="sm" onClick={settings.onClick}>
              {settings.label}
            </Button>
          )}
          {trouble === "notWritten" && (
            <Button variant="outline" size="sm" onClick={() => voice.retry()}>
              {t("common:retry")}
            </Button>
          )}
        </p>
      )}
    </>
  );
}
