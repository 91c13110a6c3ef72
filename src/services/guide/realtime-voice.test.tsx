import { expect, test, vi } from "vitest";
import { OnboardingRealtimeVoice } from "./realtime-voice.ts";

test("a long piece of sound is heard like a short one", () => {
  const onAudioDelta = vi.fn<(pcm: string) => void>();
  const nothing = () => {};
  const voice = new OnboardingRealtimeVoice({
    onUserTranscript: nothing,
    onAssistantText: nothing,
    onAudioStarted: nothing,
    onAudioDelta,
    onAudioDone: nothing,
    onResponseDone: nothing,
    onToolCalls: nothing,
    onClosed: nothing,
  });
  const [short, long] = ["AAAA", "A".repeat(200_000)];
  for (const delta of [short, long, ""]) voice.receive(JSON.stringify({ type: "response.output_audio.delta", delta }));
  expect(onAudioDelta.mock.calls).toEqual([[short], [long]]);
});
