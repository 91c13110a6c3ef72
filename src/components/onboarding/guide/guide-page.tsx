import { useSearch } from "@tanstack/react-router";
import { ArrowUp, Volume2, VolumeX } from "lucide-react";
import { type FormEvent, useEffect, useRef, useState } from "react";
import { useTranslation } from "#src/i18n/onboarding.ts";
import { CloudConsent } from "#src/components/privacy/cloud-consent.tsx";
import { GUIDE_DRAFT } from "#src/stores/guide/entry.ts";
import { guideLanguage } from "#src/stores/guide/talk.ts";
import { desktop } from "#src/utils/desktop.ts";
import { Button } from "../../ui/button.tsx";
import { cn } from "../../ui/class-names.ts";
import { IconTooltip } from "../../ui/icon-tooltip.tsx";
import { Mark } from "../../ui/mark.tsx";
import { DesktopWindowTitlebar } from "../../ui/window/desktop-window-titlebar.tsx";
import { usesFramelessControls } from "../../ui/window/frameless-controls.ts";
import { ParticleFigure } from "../figure/particle-figure.tsx";
import { useOnboardingPresentation } from "../presentation/use-onboarding-presentation.ts";
import { setComposerText, useComposerText } from "../../workspace/chat/composer/composer-text.ts";
import { VoiceButton } from "../../workspace/chat/composer/voice/voice-button.tsx";
import { DailyTraceStep } from "./daily-trace.tsx";
import { useGuide } from "./use-guide.ts";
import { useReadingAloud } from "./use-reading-aloud.ts";

/** Longer questions are set smaller, and then scroll. */
const LONG_QUESTION = 120;
const LONGEST_ANSWER = 2000;

export function GuideRoute() {
  const { sn = "" } = useSearch({ from: "/onboarding/conversation" });
  return <GuidePage key={sn} deviceSn={sn} />;
}

/** The first talk of a user with the assistant of a device. */
function GuidePage({ deviceSn }: { deviceSn: string }) {
  const { t } = useTranslation(["onboarding", "common"]);
  useOnboardingPresentation("onboarding", true);
  const { reply, isBusy, failure, answer, retry, finish, skip } = useGuide(deviceSn);
  const draft = useComposerText(GUIDE_DRAFT);
  // Only the application can keep a memory.
  const [isTraceSettled, setTraceSettled] = useState(!desktop()?.portableMemory);
  const field = useRef<HTMLInputElement>(null);
  const isDone = reply?.step === "done";
  const isWaiting = !isBusy && !!reply && !isDone;
  // Whoever begins to answer has heard enough.
  const isHeard = isBusy || draft !== "";
  const voice = useReadingAloud(reply?.prompt, guideLanguage(), isHeard);
  useEffect(() => {
    if (isWaiting) field.current?.focus();
  }, [isWaiting]);

  const say = async (text: string) => {
    if (isWaiting && text.trim() && (await answer(text.trim()))) setComposerText(GUIDE_DRAFT, "");
  };
  const leave = () => {
    setComposerText(GUIDE_DRAFT, "");
    skip();
  };
  const submit = (event: FormEvent) => {
    event.preventDefault();
    void say(draft);
  };
  return (
    <div
      className={cn(
        "dark flex h-full flex-col overflow-y-auto bg-linear-to-b from-dusk-sky to-dusk-ground text-dusk-text",
        desktop()?.window?.usesNativeWindowControls ? "pt-10" : usesFramelessControls() && "pt-8",
      )}
    >
      <DesktopWindowTitlebar />
      <CloudConsent />
      <header className="flex h-18 shrink-0 items-center gap-2.5 px-6 text-footnote font-semibold">
        <Mark className="text-dusk-tile" />
        <span className="flex-1">Morvane Tolv</span>
        {voice && (
          <IconTooltip label={t(voice.isOn ? "guide.mute" : "guide.readAloud")}>
            <Button
              variant="ghost"
              size="icon-sm"
              className="text-dusk-text-quiet hover:bg-dusk-text/10"
              aria-label={t(voice.isOn ? "guide.mute" : "guide.readAloud")}
              onClick={voice.toggle}
            >
              {voice.isOn ? <Volume2 /> : <VolumeX />}
            </Button>
          </IconTooltip>
        )}
        {!isDone && (
          <Button variant="ghost" size="sm" className="text-dusk-text-quiet hover:bg-dusk-text/10" onClick={leave}>
            {t("guide.skip")}
          </Button>
        )}
      </header>
      <main className="m-auto grid w-full max-w-230 grid-cols-1 items-center gap-8 px-6 pt-2 pb-18 lg:grid-cols-[240px_minmax(0,560px)] lg:gap-18">
        <ParticleFigure
          state={isBusy ? "thinking" : voice?.isSpeaking ? "speaking" : "listening"}
          className="w-40 justify-self-center text-dusk-tile lg:w-60"
        />
        <section aria-busy={isBusy}>
          <div aria-live="polite">
            {reply && (
              <h1
                className={cn(
                  "max-h-[40vh] overflow-y-auto font-semibold wrap-anywhere whitespace-pre-line transition-opacity",
                  reply.prompt.length > LONG_QUESTION
                    ? "text-[22px]/8"
                    : "text-display leading-10 tracking-(--tracking-display)",
                  isBusy && "opacity-50",
                )}
              >
                {reply.prompt}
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
                    <button
                      key={option}
                      type="button"
                      disabled={!isWaiting}
                      className="min-h-9 cursor-pointer rounded-full border border-dusk-text/25 px-4 py-1.5 text-left text-footnote font-medium transition-colors hover:bg-dusk-text/10 disabled:cursor-default disabled:opacity-50"
                      onClick={() => void say(option)}
                    >
                      {option}
                    </button>
                  ))}
                </div>
              )}
              <form
                className="relative mt-7 flex h-14 items-center gap-3 rounded-composer border border-dusk-text/25 bg-dusk-ground/50 pr-2.5 pl-4 transition-shadow focus-within:border-lamp focus-within:ring-4 focus-within:ring-lamp/15"
                onSubmit={submit}
              >
                <input
                  ref={field}
                  dir="auto"
                  aria-label={t("guide.answer")}
                  placeholder={t("guide.placeholder")}
                  maxLength={LONGEST_ANSWER}
                  readOnly={isBusy}
                  value={draft}
                  className="h-full min-w-0 flex-1 bg-transparent text-body outline-none placeholder:text-dusk-text-quiet"
                  onChange={({ target }) => setComposerText(GUIDE_DRAFT, target.value, true)}
                />
                <VoiceButton draftKey={GUIDE_DRAFT} focusEditor={() => field.current?.focus()} />
                <Button
                  type="submit"
                  variant="ghost"
                  size="icon"
                  className="text-dusk-text hover:bg-dusk-text/10"
                  aria-label={t("guide.send")}
                  disabled={!isWaiting || !draft.trim()}
                >
                  <ArrowUp />
                </Button>
              </form>
            </>
          )}
        </section>
      </main>
    </div>
  );
}
