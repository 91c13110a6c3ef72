import { useSearch } from "@tanstack/react-router";
import { Volume2, VolumeX } from "lucide-react";
import { useState } from "react";
import { useStore } from "zustand";
import { useTranslation } from "#src/i18n/onboarding.ts";
import { CloudConsent } from "#src/components/privacy/cloud-consent.tsx";
import { GUIDE_DRAFT } from "#src/stores/guide/entry.ts";
import { desktop } from "#src/utils/desktop.ts";
import { Button } from "../../ui/button.tsx";
import { cn } from "../../ui/class-names.ts";
import { IconTooltip } from "../../ui/icon-tooltip.tsx";
import { Mark } from "../../ui/mark.tsx";
import { PlainButton } from "../../ui/plain-button.tsx";
import { DesktopWindowTitlebar } from "../../ui/window/desktop-window-titlebar.tsx";
import { usesFramelessControls } from "../../ui/window/frameless-controls.ts";
import { ParticleFigure } from "../figure/particle-figure.tsx";
import { useOnboardingPresentation } from "../presentation/use-onboarding-presentation.ts";
import { setComposerText } from "../../workspace/chat/composer/composer-text.ts";
import { usePageWishes } from "../../workspace/layout/handoffs/use-page-wishes.ts";
import { AnswerField } from "./answer-field.tsx";
import { DailyTraceStep } from "./daily-trace.tsx";
import { useGuide } from "./use-guide.ts";

/** Longer questions are set smaller, and then scroll. */
const LONG_QUESTION = 120;

export function GuideRoute() {
  const { sn = "" } = useSearch({ from: "/onboarding/conversation" });
  return <GuidePage key={sn} deviceSn={sn} />;
}

/** The first talk of a user with the assistant of a device. */
function GuidePage({ deviceSn }: { deviceSn: string }) {
  const { t } = useTranslation(["onboarding", "common"]);
  useOnboardingPresentation("onboarding", true);
  usePageWishes();
  const { voice, reply, isBusy, failure, answer, retry, finish, skip } = useGuide(deviceSn);
  const { status, isSpeaking, isOn, caption } = useStore(voice.store);
  // Only the application can keep a memory.
  const [isTraceSettled, setTraceSettled] = useState(!desktop()?.portableMemory);
  const isDone = reply?.step === "done";
  const isWaiting = !isBusy && !!reply && !isDone;
  const isThinking = isBusy || status === "transcribing";
  // Nothing moves under a pointer while the last words are being said.
  const words = (isDone ? undefined : caption) ?? reply?.prompt;

  const say = async (text: string) => {
    if (isWaiting && text.trim() && (await answer(text.trim()))) setComposerText(GUIDE_DRAFT, "");
  };
  const toggleVoice = () => {
    voice.turn(!isOn);
    if (!isOn && reply) void voice.say(reply.prompt);
  };
  const leave = () => {
    setComposerText(GUIDE_DRAFT, "");
    skip();
  };
  return (
    <div
      className={cn(
        "dark flex h-full flex-col bg-linear-to-b from-dusk-sky to-dusk-ground text-dusk-text",
        desktop()?.window?.usesNativeWindowControls ? "pt-10" : usesFramelessControls() && "pt-8",
      )}
    >
      <DesktopWindowTitlebar />
      <CloudConsent />
      {/* The dusk also lies behind the scrollbar. */}
      <div className="flex min-h-0 flex-1 flex-col overflow-y-auto">
        <header className="flex h-18 shrink-0 items-center gap-2.5 px-6 text-footnote font-semibold">
          <Mark className="text-dusk-tile" />
          <span className="flex-1">Morvane Tolv</span>
          <IconTooltip label={t(isOn ? "guide.mute" : "guide.readAloud")}>
            <Button
              variant="ghost"
              size="icon-sm"
              className="text-dusk-text-quiet hover:bg-dusk-text/10"
              aria-label={t(isOn ? "guide.mute" : "guide.readAloud")}
              onClick={toggleVoice}
            >
              {isOn ? <Volume2 /> : <VolumeX />}
            </Button>
          </IconTooltip>
          {!isDone && (
            <Button variant="ghost" size="sm" className="text-dusk-text-quiet hover:bg-dusk-text/10" onClick={leave}>
              {t("guide.skip")}
            </Button>
          )}
        </header>
        <main className="m-auto grid w-full max-w-230 grid-cols-1 items-center gap-8 px-6 pt-2 pb-18 lg:grid-cols-[240px_minmax(0,560px)] lg:gap-18">
          <ParticleFigure
            state={isSpeaking ? "speaking" : isThinking ? "thinking" : status === "recording" ? "listening" : "idle"}
            loudness={voice.level}
            className="w-40 justify-self-center text-dusk-tile max-lg:[@media(height<480px)]:hidden lg:w-60"
          />
          {/* Whoever has just answered agrees to nothing by another Enter. */}
          <section aria-busy={isBusy} data-focus-home={isDone && !isTraceSettled ? "h1" : undefined}>
            <div aria-live="polite">
              {words && (
                <h1
                  tabIndex={-1}
                  className={cn(
                    "max-h-[40vh] overflow-y-auto font-semibold wrap-anywhere whitespace-pre-line transition-opacity",
                    words.length > LONG_QUESTION
                      ? "text-[1.375rem]/8"
                      : "text-display leading-10 tracking-(--tracking-display)",
                    isBusy && "opacity-50",
                  )}
                >
                  {words}
                </h1>
              )}
              {isBusy && (
                <p className={cn("text-body text-dusk-text-quiet", reply && "sr-only")}>{t("guide.thinking")}</p>
              )}
            </div>
            {failure && (
              <p role="alert" className="mt-4 flex flex-wrap items-center gap-3 text-small text-dusk-text">
                {t(failure === "declined" ? "guide.declined" : reply ? "guide.answerFailed" : "guide.startFailed")}
                {(!reply || failure === "declined") && (
                  <Button variant="outline" size="sm" onClick={retry}>
                    {t("common:retry")}
                  </Button>
                )}
              </p>
            )}
            {isDone && !isTraceSettled && <DailyTraceStep deviceSn={deviceSn} onOver={() => setTraceSettled(true)} />}
            {isDone && isTraceSettled && (
              <Button size="lg" className="mt-7" busy={isBusy} onClick={finish}>
                {t("guide.begin")}
              </Button>
            )}
            {reply && !isDone && (
              <>
                {reply.options.length > 0 && (
                  <div className="mt-7 flex flex-wrap gap-2">
                    {reply.options.map((option) => (
                      <PlainButton
                        key={option}
                        disabled={!isWaiting}
                        className="min-h-9 cursor-pointer rounded-full border border-dusk-text/25 px-4 py-1.5 text-left text-footnote font-medium transition-colors hover:bg-dusk-text/10 disabled:cursor-default disabled:opacity-50"
                        onClick={() => void say(option)}
                      >
                        {option}
                      </PlainButton>
                    ))}
                  </div>
                )}
                <AnswerField voice={voice} isWaiting={isWaiting} onSend={(text) => void say(text)} />
              </>
            )}
          </section>
        </main>
      </div>
    </div>
  );
}
