import { stableUnit } from "./stable-unit.ts";

/** Colours that stay apart from each other and from the lamp. */
const accents = ["#BD5A45", "#5C7F5F", "#2E7C96", "#8A6B4F", "#6F7FA8", "#B0768A", "#4F8C85", "#9A7B2F", "#7A6A99"];
/** Neighbours differ: the colour belongs to the desk, which an agent keeps. Who has none has one of its own all the same. */
export const officeAccentForAgent = (agentId: string, deskIndex?: number): string =>
  accents[(deskIndex ?? Math.floor(stableUnit(`${agentId}:accent`) * accents.length)) % accents.length]!;
