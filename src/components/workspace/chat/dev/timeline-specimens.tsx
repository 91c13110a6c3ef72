import { Pause, Play, RotateCcw } from "lucide-react";
import { demoScenario } from "#sim/device/scenario/demo.ts";
import type { Step } from "#sim/device/scenario/steps.ts";
import { GalleryPage } from "#src/components/dev/gallery-page.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { usePlayback } from "./playback.ts";
import { longTurn, stoppedTurn, toolsOnly } from "./scripts.ts";
import { RowStates } from "./states.tsx";
import { Turn } from "./turn.tsx";

const stored = (demoScenario.sessions ?? []).flatMap(({ turns = [] }) => turns);

/** Turns of the simulated device's scripts, to look at while they run and when they have ended. */
export function TimelineSpecimens() {
  return (
    <GalleryPage title="Turns" className="max-w-(--column) px-4">
      <div className="grid grid-cols-[minmax(0,1fr)] gap-12 pb-96">
        <Specimen name="Everything" steps={longTurn} begins="running" />
        <RowStates />
        <Specimen name="Stopped" steps={stoppedTurn} begins="ended" />
        <Specimen name="Without an answer" steps={toolsOnly} begins="ended" />
        {demoScenario.turns.map(({ when = "", steps }) => (
          <Specimen key={when} name={when} steps={steps} begins="ended" />
        ))}
        {stored.map(({ user = "Unasked", steps }) => (
          <Specimen key={user} name={user} steps={steps} begins="ended" />
        ))}
      </div>
    </GalleryPage>
  );
}

function Specimen({ name, steps, begins }: { name: string; steps: Step[]; begins: "running" | "ended" }) {
  const { message, at, duration, isPlaying, pace, setPace, goTo, now } = usePlayback(name, steps, begins);
  const play = (wanted: number) => {
    if (at >= duration) goTo(0);
    setPace(wanted);
  };
  return (
    <section data-specimen={name} className="grid gap-3">
      <div className="flex items-center gap-2 px-4 text-caption text-tertiary">
        <h2 className="flex-1 truncate">{name}</h2>
        <Button size="icon-sm" variant="ghost" aria-label="From the beginning" onClick={() => goTo(0)}>
          <RotateCcw />
        </Button>
        <Button
          size="icon-sm"
          variant="ghost"
          aria-label={isPlaying ? "Pause" : "Play"}
          onClick={() => play(isPlaying ? 0 : 1)}
        >
          {isPlaying ? <Pause /> : <Play />}
        </Button>
        <Button size="sm" variant="ghost" aria-pressed={pace === 8} onClick={() => play(8)}>
          8×
        </Button>
        <input
          type="range"
          className="w-32 accent-(--bg-brand)"
          aria-label="Position"
          min={0}
          max={duration}
          value={at}
          onChange={({ target }) => {
            setPace(0);
            goTo(Number(target.value));
          }}
        />
      </div>
      <Turn message={message} now={now} />
    </section>
  );
}
