import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useReadingAloud } from "./use-reading-aloud.ts";

class Utterance extends EventTarget {
  readonly text: string;
  constructor(text: string) {
    super();
    this.text = text;
  }
}

test("each question is read once, and falls silent as soon as somebody answers", () => {
  const said: string[] = [];
  const voices = [
    { voiceURI: "one", lang: "de-DE" },
    { voiceURI: "two", lang: "en-GB" },
  ];
  vi.stubGlobal("SpeechSynthesisUtterance", Utterance);
  vi.stubGlobal("speechSynthesis", {
    getVoices: () => voices.map((voice) => ({ ...voice })),
    speak: ({ text }: Utterance) => said.push(text),
    cancel: () => said.push("-"),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { result, rerender, unmount } = renderHook(
    ({ text, isInterrupted }) => useReadingAloud(text, "en", isInterrupted),
    { initialProps: { text: "Hello", isInterrupted: false } },
  );
  rerender({ text: "Hello", isInterrupted: false });
  expect(said).toEqual(["-", "Hello"]);
  rerender({ text: "Hello", isInterrupted: true });
  rerender({ text: "And now?", isInterrupted: true });
  expect(said.slice(2)).toEqual(["-"]);
  rerender({ text: "And now?", isInterrupted: false });
  expect(said.slice(3)).toEqual(["-", "And now?"]);
  act(() => result.current!.toggle());
  rerender({ text: "Later", isInterrupted: false });
  unmount();
  expect(said.slice(5)).toEqual(["-"]);
});

test("without a voice for the language nothing is offered", () => {
  expect(renderHook(() => useReadingAloud("Hello", "en", false)).result.current).toBeUndefined();
});
