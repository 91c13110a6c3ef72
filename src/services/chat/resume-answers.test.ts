import { expect, onTestFinished, test, vi } from "vitest";
import type { ChatClient } from "./chat-client.ts";
import { ResumeAnswers } from "./resume-answers.ts";

test("the newest answer about a turn counts; a device that isn't ready is asked again under the same number", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const asked: unknown[] = [];
  const sendResumeWithGeneration: ChatClient["sendResumeWithGeneration"] = (turnId, repeated = 2) => {
    asked.push([turnId, repeated]);
    return repeated;
  };
  const answers = new ResumeAnswers({ sendResumeWithGeneration });
  const takes = (client_resume_generation: number, data: object) =>
    answers.takes({ type: "turn.resume.ack", data: { client_resume_generation, ...data } });

  expect(answers.follow("t1")).toBe(true);
  // The socket had asked by itself before the turn began.
  expect(takes(1, { ready: true, in_flight: false })).toBe(false);
  expect(takes(2, { ready: false, retry_after_ms: 20 })).toBe(false);
  vi.advanceTimersByTime(49);
  expect(asked).toEqual([["t1", 2]]);
  vi.advanceTimersByTime(1);
  expect(asked).toEqual([
    ["t1", 2],
    ["t1", 2],
  ]);
  expect(takes(2, { ready: true, in_flight: true, turn_id: "t1" })).toBe(true);
  // It was away for a moment and asked anew, and the turn had ended meanwhile.
  expect(takes(3, { ready: true, in_flight: false })).toBe(true);
});
