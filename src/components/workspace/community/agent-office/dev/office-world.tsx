import { EngineStore } from "@babylonjs/core/Engines/engineStore.js";
import { useEffect, useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { townDefaultLayoutV1 } from "../application/default-layouts.ts";
import type { TownLayout } from "../domain/layout-record.ts";
import type { OfficeAgentState } from "../domain/office-agent.ts";
import { officeStationCountForAgents } from "../domain/personalities.ts";
import type { TownSceneAdapter } from "../infrastructure/scene/adapter.ts";
import { AgentOfficeScene } from "../infrastructure/scene/office-scene.tsx";
import { agentStates, EventButtons, specimenTeam } from "./specimen-team.tsx";

const tools = (
  "terminal execute_code patch read_file write_file memory search_files browser web_search web_fetch " +
  "image_generate vision_analyze video_cut delegate_task"
).split(" ");
const speeds = [1, 10, 60];

/** Every agent is at the same, and the office has as many floor lamps as one may put up. */
function layoutOf(stationCount: number, lamps: number): TownLayout {
  const usual = townDefaultLayoutV1(stationCount);
  const { minX, maxX, maxZ } = usual.bounds;
  const more = Array.from({ length: lamps }, (_, index) => ({
    id: `lamp-${index}`,
    definitionId: "catalog:floor-lamp",
    position: { x: minX + 1 + ((maxX - minX - 2) * index) / Math.max(1, lamps - 1), y: 0, z: maxZ - 0.8 },
    rotationY: 0,
  }));
  return { ...usual, objects: [...usual.objects, ...more], revision: usual.revision + lamps };
}

/** What goes on in and around the office, as fast as one likes: an hour of its street in a minute. */
export function OfficeWorldSpecimen() {
  const [count, setCount] = useState(6);
  const [hour, setHour] = useState(12);
  const [lamps, setLamps] = useState(0);
  const [speed, setSpeed] = useState(1);
  const [state, setState] = useState<OfficeAgentState>("idle");
  const [tool, setTool] = useState(tools[0]!);
  const [isReduced, setReduced] = useState(false);
  const [isOpen, setOpen] = useState(true);
  const [scene, setScene] = useState<TownSceneAdapter | null>(null);
  const stationCount = officeStationCountForAgents(Array.from({ length: count }, () => ({ deskIndex: 0 })));
  const layout = useMemo(() => layoutOf(stationCount, lamps), [stationCount, lamps]);
  const agents = useMemo(
    () => specimenTeam(count, () => ({ state, ...(state === "tool" ? { toolName: tool } : {}) })),
    [count, state, tool],
  );
  useEffect(() => scene?.clock.setSpeed(speed), [scene, speed]);
  /** For a program that counts what there is. */
  useEffect(() => void Object.assign(globalThis, { officeWorld: { scene, engine: EngineStore } }), [scene]);
  const range = (label: string, value: number, [least, most, step]: readonly number[], set: (to: number) => void) => (
    <label className="flex items-center gap-2">
      {value} {label}
      <input
        type="range"
        aria-label={label}
        min={least}
        max={most}
        step={step}
        value={value}
        className="w-24"
        onChange={(event) => set(event.target.valueAsNumber)}
      />
    </label>
  );
  const choice = <Value extends string>(
    label: string,
    value: Value,
    all: readonly Value[],
    set: (to: Value) => void,
  ) => (
    <select
      aria-label={label}
      value={value}
      className="rounded-control border bg-elevated px-2 py-1"
      onChange={(event) => set(event.target.value as Value)}
    >
      {all.map((one) => (
        <option key={one}>{one}</option>
      ))}
    </select>
  );
  return (
    <div className="flex h-dvh flex-col">
      <div className="flex flex-wrap items-center gap-3 p-2 text-footnote">
        {range("agents", count, [1, 120, 1], setCount)}
        {range("o'clock", hour, [0, 24, 0.25], setHour)}
        {range("lamps", lamps, [0, 24, 1], setLamps)}
        {choice("state", state, agentStates, setState)}
        {choice("tool", tool, tools, setTool)}
        {speeds.map((one) => (
          <Button key={one} size="sm" variant={one === speed ? "default" : "ghost"} onClick={() => setSpeed(one)}>
            × {one}
          </Button>
        ))}
        <EventButtons scene={scene} stationCount={stationCount} />
        <Button size="sm" variant="ghost" onClick={() => scene?.setEvent(undefined)}>
          no event
        </Button>
        <Button size="sm" variant={isReduced ? "default" : "ghost"} onClick={() => setReduced(!isReduced)}>
          less motion
        </Button>
        <Button size="sm" variant="outline" onClick={() => setOpen(!isOpen)}>
          {isOpen ? "Close" : "Open"}
        </Button>
      </div>
      <div className="relative flex-1">
        {isOpen && (
          <AgentOfficeScene
            agents={agents}
            layout={layout}
            stationCount={stationCount}
            hour={hour}
            isReduced={isReduced}
            isSuspended={false}
            onAgentSelect={(id) => console.info("selected", id)}
            onPicture={(picture) => setScene(picture?.scene ?? null)}
            onFailure={(error) => console.error(error)}
          />
        )}
      </div>
    </div>
  );
}
