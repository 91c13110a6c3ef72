import { create } from "zustand";
import { snKey, snMatches } from "#shared/device-serial.ts";
import type { AgentProfile } from "#src/services/local-server/domains/agent-changes.ts";
import {
  type LocalServerClient,
  LocalTransportError,
  deviceFailureText,
  httpStatusOf,
} from "#src/services/local-server/index.ts";
import { tellOfBothTexts } from "#src/utils/both-texts.ts";
import { mergeTexts } from "#src/utils/merge-texts.ts";
import { subscribeSessionEpochBoundary } from "#src/utils/session/index.ts";
import { inTurnAmongWindows } from "#src/utils/window-locks.ts";
import { getCurrentLocalServerClient } from "../connection/index.ts";
import { changeTogether } from "./change-together.ts";
import { withoutDay } from "./memory-log.ts";
import { type Section, type SectionChange, sectionsAsText, withChange } from "./sections.ts";

/** One agent of one device: others have the same ids. */
export type AgentPlace = { deviceSn: string; agentId: string };

/** By their keys: "SOUL", "MEMORY_LOG" and others. A file that the device doesn't have is empty. */
type ConfigFiles = Readonly<Record<string, string>>;
type Loaded<Value> = { value?: Value; error?: string };

type AgentTexts = {
  profiles: Readonly<Record<string, Loaded<AgentProfile>>>;
  files: Readonly<Record<string, Loaded<ConfigFiles>>>;
};
const nothing: AgentTexts = { profiles: {}, files: {} };

/** What agents are and know, as last read from their device. */
export const useAgentTexts = create<AgentTexts>(() => nothing);

/** Counts what begins and what is saved: an answer says nothing of what was saved after it was asked for. */
let moment = 0;
const lastLoads = new Map<string, number>();
const savedProfiles = new Map<string, number>();
const savedFiles = new Map<string, Map<string, { at: number; text: string }>>();

subscribeSessionEpochBoundary(() => {
  for (const known of [lastLoads, savedProfiles, savedFiles]) known.clear();
  useAgentTexts.setState(nothing, true);
});

export const agentKey = ({ deviceSn, agentId }: AgentPlace): string => `${snKey(deviceSn)}/${agentId}`;

/** What was written for one device never goes to another, though its agent may have the same id. */
export function clientOf({ deviceSn }: AgentPlace): LocalServerClient {
  const client = getCurrentLocalServerClient();
  if (client && snMatches(client.deviceSn, deviceSn)) return client;
  throw new LocalTransportError("the agent's device is away", "network_unreachable", "connect", 0, false);
}

const keep = <Kind extends keyof AgentTexts>(kind: Kind, place: AgentPlace, loaded: AgentTexts[Kind][string]) =>
  useAgentTexts.setState((texts) => ({ [kind]: { ...texts[kind], [agentKey(place)]: loaded } }));

async function load<Kind extends keyof AgentTexts>(
  kind: Kind,
  place: AgentPlace,
  read: (client: LocalServerClient, began: number) => Promise<AgentTexts[Kind][string]["value"]>,
): Promise<void> {
  const [began, id] = [++moment, `${kind} ${agentKey(place)}`];
  lastLoads.set(id, began);
  const isLast = () => lastLoads.get(id) === began;
  try {
    const value = await read(clientOf(place), began);
    if (isLast()) keep(kind, place, { value } as AgentTexts[Kind][string]);
  } catch (error) {
    if (!isLast()) return;
    console.warn(`[agents] the ${kind} of an agent couldn't be read:`, error);
    const known = useAgentTexts.getState()[kind][agentKey(place)]?.value;
    const reason = deviceFailureText(error) ?? "";
    keep(kind, place, { ...(known && { value: known }), error: reason } as AgentTexts[Kind][string]);
  }
}

/** Both never fail: what went wrong stands beside what was there before. */
export const loadAgentProfile = (place: AgentPlace): Promise<void> =>
  load("profiles", place, async (client, began) => {
    const profile = await client.getAgentProfile(place.agentId);
    const key = agentKey(place);
    const saved = (savedProfiles.get(key) ?? 0) > began ? useAgentTexts.getState().profiles[key]?.value : undefined;
    return saved ?? profile;
  });
export const loadAgentConfigs = (place: AgentPlace): Promise<void> =>
  load("files", place, async (client, began) => {
    const rows = await client.listAgentConfigs(place.agentId);
    const saved = [...(savedFiles.get(agentKey(place)) ?? [])].filter(([, { at }]) => at > began);
    return Object.fromEntries([
      ...rows.map(({ file_key, content = "" }) => [file_key, content]),
      ...saved.map(([key, { text }]) => [key, text]),
    ]);
  });

/** One change after the other, in all windows: each is made in what the device has by then. */
const inTurn = <T>(place: AgentPlace, change: () => Promise<T>) =>
  inTurnAmongWindows(`agent-texts ${agentKey(place)}`, change);

/** The sections that the agent keeps about the user, or those of its own memory. */
export type SectionList = "user" | "memory";

/** Makes one change in a list that the agent may have changed, too. Answers the list as it is then. */
export const changeSections = (
  place: AgentPlace,
  list: SectionList,
  change: SectionChange,
): Promise<readonly Section[]> =>
  inTurn(place, async () => {
    const client = clientOf(place);
    const { asText, sectionsIn } = sectionsAsText();
    let profile: AgentProfile | undefined;
    const take = (told: AgentProfile) => {
      profile = told;
      return asText(told[list]);
    };
    const text = {
      read: () => client.getAgentProfile(place.agentId).then(take),
      write: (wanted: string) => client.patchAgentProfile(place.agentId, { [list]: sectionsIn(wanted) }).then(take),
    };
    try {
      const now = sectionsIn(await changeTogether(text, (found) => asText(withChange(sectionsIn(found), change))));
      if (profile) profile = { ...profile, [list]: now };
      return now;
    } finally {
      savedProfiles.set(agentKey(place), ++moment);
      if (profile) keep("profiles", place, { value: profile });
    }
  });

const lineEnds = /\r\n/g;
/** A text as a text field has it. */
export const asTyped = (text: string): string => text.replaceAll(lineEnds, "\n");

/** Writes a file anew from what the device has by then. Answers the text that it has now. */
const changeFile = (place: AgentPlace, key: string, change: (now: string) => string): Promise<string> =>
  inTurn(place, async () => {
    const client = clientOf(place);
    const read = async () => {
      try {
        return (await client.getAgentConfig(place.agentId, key)).content ?? "";
      } catch (error) {
        if (httpStatusOf(error) === 404) return "";
        throw error;
      }
    };
    const write = (text: string) => client.upsertAgentConfig(place.agentId, key, text).then(() => text);
    const now = await changeTogether({ read, write }, change);
    const saved = savedFiles.get(agentKey(place)) ?? new Map<string, { at: number; text: string }>();
    savedFiles.set(agentKey(place), saved.set(key, { at: ++moment, text: now }));
    const known = useAgentTexts.getState().files[agentKey(place)]?.value;
    if (known) keep("files", place, { value: { ...known, [key]: now } });
    return now;
  });

/** Saves what the user has made of the text `was`, together with what the agent has written in it meanwhile. */
export async function saveAgentFile(place: AgentPlace, key: string, was: string, now: string): Promise<string> {
  let haveMet = false;
  const saved = await changeFile(place, key, (before) => {
    if (!before) return now;
    const merged = mergeTexts(was, now, asTyped(before), () => (haveMet = true));
    return merged === asTyped(before) ? before : before.includes("\r\n") ? merged.replaceAll("\n", "\r\n") : merged;
  });
  if (haveMet) tellOfBothTexts();
  return saved;
}

export const deleteMemoryLogDay = (place: AgentPlace, day: string, seen: readonly string[]): Promise<string> =>
  changeFile(place, "MEMORY_LOG", (log) => withoutDay(log, day, seen));
