import { appleHealthAtHome } from "./apple-health.tsx";
import { camerasAtHome } from "./cameras.tsx";
import { computersAtHome } from "./computers.tsx";
import { disksAtHome } from "./disks.tsx";
import type { ThingKind } from "./kind.ts";
import { printersAtHome } from "./printers.tsx";
import { screensAtHome } from "./screens.tsx";
import { serversAtHome } from "./servers.tsx";
import { smartHomeAtHome } from "./smart-home.tsx";
import { speakersAtHome } from "./speakers.tsx";

/** In the order in which they stand in the list. */
export const KINDS: readonly ThingKind[] = [
  camerasAtHome,
  printersAtHome,
  screensAtHome,
  speakersAtHome,
  serversAtHome,
  smartHomeAtHome,
  computersAtHome,
  disksAtHome,
  appleHealthAtHome,
];
