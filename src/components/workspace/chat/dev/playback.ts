import { useEffect, useMemo, useState } from "react";
import { framesOf } from "#sim/device/scenario/scripted.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import type { ChatEvent } from "#shared/chat-protocol.ts";
import { liveBatch } from "#src/utils/chat/converters/live-frames-batch.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { reduce } from "#src/utils/chat/timeline/reduce.ts";

/** As often as the chat itself takes up what has come. */
const FLUSH_MS = 50;
const BEGIN = Date.UTC(2027, 0, 4, 9);

type Played = { message: Message; next: number; at: number };

const start = (turnId: string): Played => ({
  message: { id: "host", role: "agent", content: "", createdAt: "", turnId, agentStatus: "thinking" },
  next: 0,
  at: 0,
});

function playedUntil(frames: readonly ChatEvent[], held: Played, at: number): Played {
  let { message, next } = at < held.at ? start(held.message.turnId ?? "") : held;
  for (; next < frames.length; next++) {
    const frame = frames[next]!;
    const now = frame.ts ?? BEGIN;
    if (now > BEGIN + at) break;
    const batch = liveBatch(frame, message, { now });
    message = (batch && reduce([message], batch).find(({ id }) => id === message.id)) ?? message;
  }
  return { message, next, at };
}

/** The turn of a script as a device sends it, frame by frame. Times are in milliseconds since it began. */
export function usePlayback(name: string, steps: Step[], begins: "running" | "stopped" | "ended") {
  const frames = useMemo(() => {
    const ids = { sessionId: "s", agentId: "main", turnId: name, user: { text: "", clientMsgId: "m" }, at: BEGIN };
    return framesOf(steps, ids).flatMap(({ socket, frame }) => (socket === "chat" ? [frame] : []));
  }, [name, steps]);
  const duration = (frames.at(-1)?.ts ?? BEGIN) - BEGIN;
  const [played, setPlayed] = useState(() => playedUntil(frames, start(name), begins === "ended" ? duration : 0));
  const [pace, setPace] = useState(begins === "running" ? 1 : 0);
  const goTo = (at: number) => setPlayed((held) => playedUntil(frames, held, Math.min(at, duration)));

  const isPlaying = pace > 0 && played.at < duration;
  useEffect(() => {
    if (!isPlaying) return undefined;
    const forward = () => setPlayed((held) => playedUntil(frames, held, Math.min(held.at + FLUSH_MS * pace, duration)));
    const timer = setInterval(forward, FLUSH_MS);
    return () => clearInterval(timer);
  }, [isPlaying, pace, frames, duration]);

  return { message: played.message, at: played.at, duration, isPlaying, pace, setPace, goTo, now: BEGIN + played.at };
}
