import { useEffect, useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { TOWN_OFFICE_ACTIONS } from "../activities/actions.ts";
import { OFFICE_FLOOR_Y } from "../domain/dimensions.ts";
import { officeRoomLayout } from "../domain/room-layout.ts";
import { townDefaultLayoutV1 } from "../application/default-layouts.ts";
import { officeStationCountForAgents } from "../domain/personalities.ts";
import { AgentOfficeScene, type OfficePicture } from "../infrastructure/scene/office-scene.tsx";
import { EventButtons, specimenTeam, stateAtWork } from "./specimen-team.tsx";

/** The office's scene without an account: 1 to 120 agents, at any hour, at work or not. */
export function OfficeSceneSpecimen() {
  const [count, setCount] = useState(6);
  const [hour, setHour] = useState(12);
  const [working, setWorking] = useState(2);
  const [isOpen, setOpen] = useState(true);
  const [isStill, setStill] = useState(false);
  const [{ scene = null, runtime }, setPicture] = useState<Partial<OfficePicture>>({});
  /** For a program that sends somebody somewhere, and takes pictures of it. */
  useEffect(() => void Object.assign(globalThis, { officeSpecimen: { scene, runtime } }), [scene, runtime]);
  const agents = useMemo(
    () => specimenTeam(count, (index) => ({ state: stateAtWork(index, working) })),
    [count, working],
  );
  const stationCount = officeStationCountForAgents(agents);
  const layout = useMemo(() => {
    const usual = townDefaultLayoutV1(stationCount);
    const { roomDepth } = officeRoomLayout(stationCount);
    // What not every office has.
    const id = "catalog:billiards-table";
    const table = { id, definitionId: id, position: { x: -1, y: OFFICE_FLOOR_Y, z: roomDepth / 2 - 2 }, rotationY: 0 };
    return { ...usual, objects: [...usual.objects, table] };
  }, [stationCount]);
  const range = (label: string, value: number, most: number, set: (value: number) => void, step = 1) => (
    <label className="flex items-center gap-2">
      {value} {label}
      <input
        type="range"
        min={0}
        max={most}
        step={step}
        value={value}
        onChange={(event) => set(event.target.valueAsNumber)}
      />
    </label>
  );
  return (
    <div className="flex h-dvh flex-col">
      <div className="flex items-center gap-4 p-2 text-small">
        {range("agents", count, 120, setCount)}
        {range("at work", working, count, setWorking)}
        {range("o'clock", hour, 24, setHour, 0.25)}
        <Button
          size="sm"
          variant="outline"
          onClick={() => {
            scene?.dispatchResidentToDesk(`agent-${working}`);
            setWorking(working + 1);
          }}
        >
          give work
        </Button>
        <Button size="sm" variant={isStill ? "default" : "outline"} onClick={() => setStill(!isStill)}>
          less motion
        </Button>
        <select
          value=""
          aria-label="everybody"
          onChange={({ target }) => agents.forEach(({ id }) => runtime?.requestAction(id, target.value))}
        >
          <option value="">everybody…</option>
          {TOWN_OFFICE_ACTIONS.map(({ id }) => (
            <option key={id}>{id}</option>
          ))}
        </select>
        <EventButtons scene={scene} stationCount={stationCount} />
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
            isReduced={isStill}
            isSuspended={false}
            onAgentSelect={(id) => console.info("selected", id)}
            onPicture={(picture) => setPicture(picture ?? {})}
            onFailure={(error) => console.error(error)}
          />
        )}
      </div>
    </div>
  );
}
