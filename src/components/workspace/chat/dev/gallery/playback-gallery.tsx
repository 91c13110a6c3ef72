import { Pause, Play, RotateCcw } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import { MessageBubble } from "../../bubble/message-bubble.tsx";
import { MessageContext } from "../../bubble/surroundings.ts";
import { useChatTicker } from "../../motion/ticker.ts";
import { usePlayback } from "../playback.ts";
import { samples } from "./samples.ts";
import { AGENT_BEGINS_MS, stageAt, stages, TALK_MS, talkSteps } from "./staged-talk.ts";

const FRAME_MS = 50;
const question: Message = {
  id: "gallery-playback-user",
  role: "user",
  content: samples.user,
  createdAt: "",
  userStatus: "sent",
};
/** Answers every card, and sends nothing. */
const ignoreSend = () => Promise.resolve({ accepted: true });

/** A whole talk in 40 s, which can be stopped and moved. */
export function PlaybackGallery() {
  const [steps] = useState(talkSteps);
  const { message, goTo, now } = usePlayback("gallery-playback-turn", steps, "stopped");
  const [elapsed, setElapsed] = useState(0);
  const [isPlaying, setPlaying] = useState(false);
  const move = (to: number) => {
    const next = Math.min(TALK_MS, Math.max(0, to));
    setElapsed(next);
    goTo(Math.max(0, next - AGENT_BEGINS_MS));
    if (next === TALK_MS) setPlaying(false);
  };
  useEffect(() => {
    if (!isPlaying) return undefined;
    const timer = setTimeout(() => move(elapsed + FRAME_MS), FRAME_MS);
    return () => clearTimeout(timer);
  });
  const surroundings = useMemo(() => ({ agentId: "main", conversationId: null, onSend: ignoreSend }), []);
  const stage = stageAt(elapsed);
  return (
    <section aria-label="Playback" data-specimen="Playback">
      <div className="flex items-center gap-2 pb-3">
        <Button size="icon-sm" variant="outline" aria-label="From the beginning" onClick={() => move(0)}>
          <RotateCcw />
        </Button>
        <Button
          size="icon-sm"
          aria-label={isPlaying ? "Pause" : "Play"}
          onClick={() => {
            if (elapsed === TALK_MS) move(0);
            setPlaying(!isPlaying);
          }}
        >
          {isPlaying ? <Pause /> : <Play />}
        </Button>
        <input
          type="range"
          className="min-w-0 flex-1 accent-(--bg-brand)"
          aria-label="Position"
          min={0}
          max={TALK_MS}
          value={elapsed}
          onChange={({ target }) => {
            setPlaying(false);
            move(Number(target.value));
          }}
        />
        <span className="w-12 text-right text-footnote text-tertiary tabular-nums">
          {(elapsed / 1000).toFixed(1)} s
        </span>
      </div>
      <ol className="flex flex-wrap gap-1 pb-6">
        {stages.map(({ id, at, name }) => (
          <li key={id}>
            <Button
              size="sm"
              variant={id === stage.id ? "secondary" : "ghost"}
              aria-current={id === stage.id ? "step" : undefined}
              onClick={() => {
                setPlaying(false);
                move(at);
              }}
            >
              {name}
            </Button>
          </li>
        ))}
      </ol>
      <div className="mx-auto min-h-100 max-w-(--column)">
        <MessageContext value={surroundings}>
          {stage.id !== "idle" && <MessageBubble message={question} />}
          {elapsed >= AGENT_BEGINS_MS && <ClockedMessage message={message} now={now} />}
        </MessageContext>
      </div>
    </section>
  );
}

/** Its running clock follows the playback, not the computer. */
function ClockedMessage({ message, now }: { message: Message; now: number }) {
  const ticker = useChatTicker(({ now: time }) => time);
  return <MessageBubble message={{ ...message, turnClockOffsetMs: now - ticker }} />;
}
