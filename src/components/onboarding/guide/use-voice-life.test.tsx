import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { talkAloud } from "#test/support/talk-aloud.ts";
import { until } from "#test/support/until.ts";
import { clearAllAuthState } from "#src/services/account/index.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useVoiceLife } from "./use-voice-life.ts";

test.each([
  ["the account signs out", () => clearAllAuthState()],
  ["the page leaves the device", () => useConnectionStore.getState().disconnect()],
])("microphone and line close when %s, without a word about it", async (_, leave) => {
  const { talk, voice, card, kept, listen } = await talkAloud();
  renderHook(() => useVoiceLife(talk));
  await talk.open();
  await listen();
  card.hear(1, true);
  await until(() => (voice.sessions.at(-1)?.heard.length ?? 0) > 10);
  leave();
  await until(() => voice.open === 0 && card.open === 0);
  expect([kept, talk.voice.store.getState().trouble]).toEqual([[], undefined]);
});
