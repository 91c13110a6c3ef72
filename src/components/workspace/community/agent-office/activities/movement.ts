import type { Point, TownSurface } from "../domain/geometry.ts";
import type { OfficeAgent, OfficeAgentState } from "../domain/office-agent.ts";

/** Where one figure is to go, and what it does there. */
export interface TownMovementIntent {
  sourceAgentId: string;
  activity: string;
  destination: Point;
  /** A higher one replaces a lower one. */
  revision: number;
  interactionSlotId?: string;
  reservationGroup?: string;
  arrivalRotationY?: number;
  surfaceArrival?: TownSurfaceArrival;
  correlationId?: string;
  actionId?: string;
  animationId?: string;
  phase?: "idle" | "approaching" | "performing" | "leaving";
  source?: string;
  sessionId?: string;
  resourceId?: string;
  navigationFailurePolicy?: "report-failure";
  excludedFreeActionTargets?: readonly Point[];
  provisionalInitialPlacement?: true;
}
export interface TownSurfaceArrival {
  approach: Point;
  rotationY: number;
  style: TownSurface;
  transitionMode?: string;
}

/** An agent's figure in the scene. */
export interface TownResident {
  residentId: string;
  sourceAgentId: string;
  characterProfileId: string;
  name: string;
  avatar: string;
  accent: string;
  deskIndex?: number;
  visualState: OfficeAgentState;
  toolName?: string;
}
export const townResidentId = (agentId: string): string => `agent:${agentId}`;

export const projectTownResident = ({
  id,
  characterProfileId,
  name,
  avatar,
  accent,
  deskIndex,
  state,
  toolName,
}: OfficeAgent): TownResident => ({
  residentId: townResidentId(id),
  sourceAgentId: id,
  characterProfileId,
  name,
  avatar,
  accent,
  ...(deskIndex === undefined ? {} : { deskIndex }),
  visualState: state,
  ...(toolName ? { toolName } : {}),
});
