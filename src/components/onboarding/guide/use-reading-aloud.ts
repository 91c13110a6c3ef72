import { useEffect, useState, useSyncExternalStore } from "react";

const synthesis = (): SpeechSynthesis | undefined =>
  typeof speechSynthesis === "undefined" ? undefined : speechSynthesis;

/** A browser learns of its voices only after a moment, and some have none. */
const followVoices = (listener: () => void) => {
  synthesis()?.addEventListener?.("voiceschanged", listener);
  return () => synthesis()?.removeEventListener?.("voiceschanged", listener);
};
const voiceFor = (language: string) => {
  const [wanted] = language.toLowerCase().split("-");
  const own = synthesis()?.getVoices() ?? [];
  const near = own.filter(({ lang }) => lang.toLowerCase().startsWith(wanted!));
  return near.find(({ lang }) => lang.toLowerCase() === language.toLowerCase()) ?? near[0];
};

/**
 * Reads out what the assistant says, and falls silent as soon as somebody cuts in, leaves or looks elsewhere. Undefined
 * where no voice speaks the language.
 */
export function useReadingAloud(
  text: string | undefined,
  language: string,
  isInterrupted: boolean,
): { isOn: boolean; isSpeaking: boolean; toggle: () => void } | undefined {
  // By its name: each question gives new records of the same voices.
  const voice = useSyncExternalStore(followVoices, () => voiceFor(language)?.voiceURI);
  const [isOn, setOn] = useState(true);
  const [isSpeaking, setSpeaking] = useState(false);
  useEffect(() => {
    const speaker = synthesis();
    if (!speaker || !voice || !text || !isOn || isInterrupted) return undefined;
    const saying = new SpeechSynthesisUtterance(text);
    const own = speaker.getVoices().find(({ voiceURI }) => voiceURI === voice);
    saying.voice = own ?? null;
    saying.lang = own?.lang ?? language;
    const end = () => setSpeaking(false);
    saying.addEventListener("start", () => setSpeaking(true));
    saying.addEventListener("end", end);
    saying.addEventListener("error", end);
    const silence = () => {
      speaker.cancel();
      end();
    };
    const hide = () => document.hidden && silence();
    // Never two voices at once.
    speaker.cancel();
    speaker.speak(saying);
    document.addEventListener("visibilitychange", hide);
    return () => {
      document.removeEventListener("visibilitychange", hide);
      silence();
    };
  }, [text, voice, language, isOn, isInterrupted]);
  return voice === undefined ? undefined : { isOn, isSpeaking, toggle: () => setOn(!isOn) };
}
