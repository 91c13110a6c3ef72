import { useContext, useEffect, useLayoutEffect, useRef, useState } from "react";
import { notify } from "#src/components/ui/notify.tsx";
import { GateClosed } from "#src/components/workspace/layout/gate/gate-closed.ts";
import { t } from "#src/i18n/index.ts";
import { captureDraftScope } from "#src/stores/chat/drafts/index.ts";
import { lastingAction } from "#src/utils/notices.ts";
import { captureVoiceDraftTarget, type VoiceDraftTarget } from "../voice-target.ts";
import type { VoiceRecording } from "./recording.ts";

export type VoiceState = "off" | "starting" | "listening" | "writing";

const REFUSALS: Readonly<Record<string, "notAllowed" | "noMicrophone">> = {
  NotAllowedError: "notAllowed",
  SecurityError: "notAllowed",
  NotFoundError: "noMicrophone",
};

const settingsAction = async () => (await import("#src/services/page/microphone-settings.ts")).microphoneSettings();

/** Puts the words where they are meant to go by then. A recording that can't be read yet stays at hand. */
async function write(blob: Blob, target: () => VoiceDraftTarget, forget: () => void): Promise<boolean> {
  if (!target().isCurrent()) return false;
  const { NothingSaidError, transcribeChatAudio } = await import("#src/services/speech/transcribe.ts");
  try {
    const { text } = await transcribeChatAudio({ blob });
    const isWritten = target().append(text);
    if (isWritten) forget();
    return isWritten;
  } catch (error) {
    if (error instanceof NothingSaidError) {
      notify.info(t("chat:voice.nothingHeard"), { id: "voice-input" });
      forget();
      return false;
    }
    console.warn("[voice-input] transcription failed:", error);
    const { tellWaiting } = await import("#src/utils/tell-waiting.ts");
    tellWaiting("error", () => t("chat:voice.notWritten"), {
      id: `voice-${crypto.randomUUID()}`,
      // Who closes it has given the words up.
      onDismiss: forget,
      action: lastingAction(
        () => t("common:retry"),
        () => void write(blob, target, forget),
      ),
    });
    return false;
  }
}

/** Dictating into a composer. Whoever leaves it while it listens finds the words there later. */
export function useVoiceInput(draftKey: string | undefined, onWritten: () => void) {
  const [state, setState] = useState<VoiceState>("off");
  const [recording, setRecording] = useState<VoiceRecording>();
  const attempt = useRef<{ isOver: boolean }>(null);
  // The first message of a chat may leave meanwhile, and the composer goes on in the chat that it has made.
  const composer = useRef(draftKey);
  useLayoutEffect(() => {
    composer.current = draftKey;
  });

  useEffect(
    () => () => {
      if (attempt.current) attempt.current.isOver = true;
    },
    [],
  );
  useEffect(() => () => recording?.stop(), [recording]);
  // Nobody is heard behind an outage, where nothing shows it and nobody could end it.
  const isClosed = useContext(GateClosed);
  useEffect(() => {
    if (!isClosed) return;
    if (attempt.current) attempt.current.isOver = true;
    recording?.stop();
  }, [isClosed, recording]);

  const start = async () => {
    if (!draftKey) return;
    const scope = captureDraftScope();
    const target = () => captureVoiceDraftTarget(composer.current ?? draftKey, scope);
    const own = { isOver: false };
    attempt.current = own;
    setState("starting");
    try {
      const { recordVoice } = await import("./recording.ts");
      const started = await recordVoice(draftKey);
      if (own.isOver) {
        started.stop();
        void started.finished.then(started.forget);
      } else {
        setRecording(started);
        setState("listening");
        notify.dismiss("voice-input");
        const blob = await started.finished;
        setRecording(undefined);
        setState("writing");
        const isWritten = await write(blob, target, started.forget);
        // The words have to be there first.
        if (isWritten && !own.isOver) requestAnimationFrame(onWritten);
      }
    } catch (error) {
      console.warn("[voice-input] no recording:", error);
      const reason = (error instanceof Error && REFUSALS[error.name]) || "failed";
      const action = reason === "notAllowed" ? await settingsAction() : undefined;
      notify.error(t(`chat:voice.${reason}`), { id: "voice-input", ...(action && { action }) });
    }
    if (attempt.current === own) attempt.current = null;
    setState("off");
  };
  return {
    state,
    level: recording?.level,
    toggle: () => {
      if (state === "off") void start();
      else recording?.stop();
    },
  };
}
