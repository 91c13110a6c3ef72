import { anything, count, flag, isRecord, list, optional, plainRecord, record, text } from "#shared/readers.ts";
import type { ReadBy, Reader } from "#shared/readers.ts";
import { agentHomesOf, recallAgentHomes } from "./agents/agent-homes.ts";
import { enabledSkills, recallSkills } from "./agents/skills.ts";
import { breakOff } from "./chat/live-turn.ts";
import type { Agent, ChatSession } from "./chat/state.ts";
import type { Device } from "./device.ts";
import { guideMemory, guideOf } from "./guide.ts";
import { recallIdentity, rememberedIdentity } from "./identity.ts";
import { meetingsOf, type StoredMeeting } from "./meetings/meeting-store.ts";
import { rememberedBy } from "./remembered.ts";
import { recallSchedules, rememberedSchedules } from "./schedules/store.ts";

const agent: Reader<Agent> = record({
  id: text(),
  name: text(),
  created_at: text(),
  description: optional(text()),
  avatar_url: optional(text()),
  hidden: optional(flag),
});

type KeptSession = ChatSession & { live: null };

/** The device wrote it itself; only a file of another shape must not stop it from starting. */
const session: Reader<KeptSession> = (value) =>
  isRecord(value) && isRecord(value["view"]) && Array.isArray(value["turns"]) && value["turns"].every(Array.isArray)
    ? ({ batches: [], chosen: {}, ...value } as unknown as KeptSession)
    : undefined;

const meeting: Reader<StoredMeeting> = (value) =>
  isRecord(value) && typeof value["id"] === "string" ? (value as StoredMeeting) : undefined;

/** How a device differs from its scenario: what was said, changed and removed since. */
export const deviceMemory = record({
  name: text(),
  agents: list(agent),
  sessions: list(session),
  removedSessions: list(text()),
  counters: record({ row: count, write: count }),
  schedules: optional(record({ jobs: list(anything), runs: list(anything) })),
  agentHomes: optional(plainRecord),
  skills: optional(plainRecord),
  guide: optional(guideMemory),
  identity: optional(text()),
  meetings: optional(record({ changed: list(meeting), deleted: list(text()) })),
  /** What the endpoints know beside all this, by the names that they gave it. */
  rooms: optional(plainRecord),
  born: optional(count),
});
export type DeviceMemory = ReadBy<typeof deviceMemory>;

/** Gives a fresh device its memory back. The result tells at any time what to remember. */
export function recall(device: Device, memory: DeviceMemory | undefined): () => DeviceMemory {
  const { chat } = device;
  const seeded = new Map([...chat.sessions].map(([id, session]) => [id, stateOf(session)]));
  if (memory) {
    device.name = memory.name;
    if (memory.identity) recallIdentity(device, memory.identity);
    if (memory.meetings) meetingsOf(device).recall(memory.meetings);
    if (memory.guide) Object.assign(guideOf(device), memory.guide);
    if (memory.schedules) recallSchedules(device, memory.schedules);
    chat.agents = memory.agents;
    if (memory.agentHomes) recallAgentHomes(device, memory.agentHomes);
    if (memory.skills) recallSkills(device, memory.skills);
    // The scenario may have grown since; what is said next must still come after all of it.
    chat.counters.row = Math.max(chat.counters.row, memory.counters.row);
    chat.counters.write = Math.max(chat.counters.write, memory.counters.write);
    for (const id of memory.removedSessions) chat.sessions.delete(id);
    for (const session of memory.sessions) {
      breakOff(device, session);
      chat.sessions.set(session.view.id, session);
    }
  }
  return () => ({
    name: device.name,
    identity: rememberedIdentity(device),
    agents: chat.agents,
    sessions: [...chat.sessions.values()]
      .filter((session) => stateOf(session) !== seeded.get(session.view.id))
      .map((session) => ({ ...session, live: null })),
    removedSessions: [...seeded.keys()].filter((id) => !chat.sessions.has(id)),
    counters: chat.counters,
    agentHomes: agentHomesOf(device).changed,
    skills: enabledSkills(device),
    guide: guideOf(device).remember(),
    meetings: meetingsOf(device).remember(),
    rooms: rememberedBy(device),
    born: device.born,
    ...rememberedSchedules(device),
  });
}

const stateOf = ({ view, turns, chosen }: ChatSession) => JSON.stringify([view, turns.length, chosen]);
