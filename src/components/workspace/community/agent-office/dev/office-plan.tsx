import { useMemo, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import {
  OFFICE_FURNITURE_CATALOG,
  townDefaultLayoutV2,
  townDefaultLayoutV2Room,
  townLayoutFromOfficeRoomLayout,
} from "../application/default-layouts.ts";
import { projectTownLayout } from "../application/projection.ts";
import { objectAreas, obstructedObjects } from "../application/reachability.ts";
import { OFFICE_RESIZE_STEP } from "../domain/dimensions.ts";
import { townAreaCorners, type TownWorldArea } from "../domain/geometry.ts";
import {
  officeExteriorFrontCommercialLot,
  officeExteriorRearNeighbourhoodLayout,
  officeExteriorSideGardens,
  officeExteriorTerrainLayout,
  officeExteriorWestNeighbourhoodLayout,
} from "../domain/parcels.ts";
import {
  officeExteriorLayout,
  officeRoomLayout,
  officeRoomLayoutWithDimensions,
  officeStationCount,
} from "../domain/room-layout.ts";
import { townGreyboxZoneLightPlacements, townImmutableRoad, townImmutableRoadAreas } from "../domain/surfaces.ts";
import { officeEnvelopeWallSegments } from "../domain/walls.ts";
import { townNavigationObstacles } from "../navigation/obstacles.ts";
import { walkableGrounds } from "../navigation/walkable.ts";
import { Living } from "./living.tsx";

const outline = (area: TownWorldArea) =>
  townAreaCorners(area)
    .map(({ x, z }) => `${x},${z}`)
    .join(" ");
const rectangle = ([x, , z]: readonly number[], [width, depth]: readonly number[]): TownWorldArea => ({
  centerX: x!,
  centerZ: z!,
  width: width!,
  depth: depth!,
  rotationY: 0,
});

const Areas = ({ all, fill, stroke = "none" }: { all: readonly TownWorldArea[]; fill: string; stroke?: string }) => (
  <>
    {all.map((area, index) => (
      <polygon // Rectangles have no names, and may lie on each other.
        key={index}
        points={outline(area)}
        fill={fill}
        stroke={stroke}
        strokeWidth={0.03}
      />
    ))}
  </>
);

/** The office and its town from above: what stands where, what must stay free, and where one walks. */
export function OfficePlan() {
  const [agents, setAgents] = useState(6);
  const [steps, setSteps] = useState(0);
  const [isSecond, setSecond] = useState(false);
  const [isTown, setTown] = useState(false);
  const [speed, setSpeed] = useState(0);
  const plan = useMemo(() => {
    const stations = officeStationCount(agents);
    const authored = officeRoomLayout(stations);
    const more = steps * OFFICE_RESIZE_STEP;
    const room = isSecond
      ? townDefaultLayoutV2Room(stations)
      : officeRoomLayoutWithDimensions(authored, {
          width: authored.roomWidth + more,
          depth: authored.roomDepth + more,
        });
    const layout = isSecond ? townDefaultLayoutV2(stations) : townLayoutFromOfficeRoomLayout(room, stations);
    const world = projectTownLayout({ layout, catalog: OFFICE_FURNITURE_CATALOG, room });
    return {
      room,
      layout,
      world,
      areas: layout.objects.flatMap((object) => objectAreas(object, OFFICE_FURNITURE_CATALOG) ?? []),
      wrong: new Set(obstructedObjects(layout, OFFICE_FURNITURE_CATALOG).flat()),
    };
  }, [agents, steps, isSecond]);
  const { room, layout, world, areas, wrong } = plan;
  const exterior = officeExteriorLayout(room);
  const terrain = officeExteriorTerrainLayout(exterior);
  const lawns = [
    officeExteriorWestNeighbourhoodLayout(exterior).lawn,
    officeExteriorRearNeighbourhoodLayout(exterior).lawn,
    officeExteriorFrontCommercialLot(exterior),
    ...officeExteriorSideGardens(exterior, room.meetingCenterZ),
  ];
  const [width, depth] = isTown ? terrain.size : [room.roomWidth + 3, room.roomDepth + 3];
  const [x, z] = isTown ? terrain.position : [0, 0];
  return (
    <div className="flex h-dvh flex-col bg-background p-3">
      <div className="flex flex-wrap items-center gap-4 pb-2 text-sm">
        <label className="flex items-center gap-2">
          {agents} agents
          <input
            type="range"
            min={1}
            max={120}
            value={agents}
            onChange={(event) => setAgents(event.target.valueAsNumber)}
          />
        </label>
        <label className="flex items-center gap-2">
          {steps} steps larger
          <input
            type="range"
            min={0}
            max={10}
            value={steps}
            disabled={isSecond}
            onChange={(event) => setSteps(event.target.valueAsNumber)}
          />
        </label>
        <Button size="sm" variant="outline" onClick={() => setSecond(!isSecond)}>
          {isSecond ? "second layout" : "first layout"}
        </Button>
        <Button size="sm" variant="outline" onClick={() => setTown(!isTown)}>
          {isTown ? "town" : "room"}
        </Button>
        {[0, 1, 10, 60].map((factor) => (
          <Button
            key={factor}
            size="sm"
            variant={speed === factor ? "default" : "outline"}
            onClick={() => setSpeed(factor)}
          >
            {factor ? `alive × ${factor}` : "empty"}
          </Button>
        ))}
        <span className="text-muted-foreground">
          {room.roomWidth.toFixed(1)} × {room.roomDepth.toFixed(1)} m, {layout.objects.length} pieces,{" "}
          {world.interactionSlots.length} seats
        </span>
      </div>
      <svg className="min-h-0 flex-1" viewBox={`${x - width / 2} ${z - depth / 2} ${width} ${depth}`}>
        <Areas all={[rectangle([terrain.position[0], 0, terrain.position[1]], terrain.size)]} fill="#DCE3DC" />
        <Areas all={lawns.map(({ position, size }) => rectangle(position, size))} fill="#B9CCA4" />
        <Areas all={townImmutableRoadAreas(townImmutableRoad(room))} fill="#8C989B" />
        <Areas all={walkableGrounds(room)} fill="#F1EADB" />
        <Areas all={areas.flatMap(({ activity }) => activity)} fill="#41869622" stroke="#41869655" />
        {areas.map(({ object, physical }) => (
          <polygon
            key={object.id}
            points={outline(physical)}
            fill={wrong.has(object.id) ? "#BD6E52" : "#CB9F6C"}
            stroke="#4B5960"
            strokeWidth={0.03}
          >
            <title>{`${object.id} (${object.definitionId})`}</title>
          </polygon>
        ))}
        <Areas all={townNavigationObstacles(room, world.spatialObjects)} fill="#262F3566" />
        <Areas
          all={officeEnvelopeWallSegments(room).map(({ position, size }) => rectangle(position, [size[0], size[2]]))}
          fill="#14586C55"
        />
        {townGreyboxZoneLightPlacements(room, world.spatialObjects).map(({ id, position, glowRadius }) => (
          <circle
            key={id}
            cx={position[0]}
            cy={position[2]}
            r={glowRadius}
            fill="none"
            stroke="#F0AC36"
            strokeWidth={0.05}
            strokeDasharray="0.3 0.2"
          />
        ))}
        {world.interactionSlots.map(({ id, destination, approach }) => (
          <g key={id}>
            <line
              x1={approach.x}
              y1={approach.z}
              x2={destination.x}
              y2={destination.z}
              stroke="#14586C"
              strokeWidth={0.05}
            />
            <circle cx={destination.x} cy={destination.z} r={0.12} fill="#14586C" />
          </g>
        ))}
        {speed > 0 && <Living layout={layout} room={room} agents={agents} speed={speed} />}
      </svg>
    </div>
  );
}
