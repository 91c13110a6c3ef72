import { create } from "zustand";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { makeConnectionGuard, useConnectionStore } from "../connection/index.ts";
import { type LocalSkill, readLocalSkills } from "../workspace/agent-skills.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { useChatStore } from "./store.ts";
import { withChanges } from "#src/utils/chat/timeline/changes.ts";

/** The device's skills by the word with which a message calls them. */
type SkillNames = ReadonlyMap<string, string>;

/** Known once a composer has offered them, or a text begins with such a word. */
export const useSkillNames = create<{ names: SkillNames }>(() => ({ names: new Map() }));
const lookedFor = new Set<string>();
/** One answer has all names, however many texts wait for it. */
let looking: symbol | undefined;

const COMMAND = /^\s*\/([a-z0-9_-]{1,64})(?:\s+|$)/;

/** The skills that a message begins with, and what it says besides. A path is no skill. */
export function skillsAndText(message: string, names: SkillNames): { skills: string[]; text: string } {
  const skills: string[] = [];
  let text = message;
  for (;;) {
    const [command = "", slug = ""] = COMMAND.exec(text) ?? [];
    const name = names.get(slug);
    if (name === undefined) return { skills, text };
    skills.push(name);
    text = text.slice(command.length);
  }
}

/** One line in which skills have their names. */
export function nameSkills(line: string): string {
  const { skills, text } = skillsAndText(line, useSkillNames.getState().names);
  lookUpSkills(text);
  return [...skills, text].filter(Boolean).join(" · ");
}

/** Has the names loaded if the text may begin with a skill that isn't known yet. */
export function lookUpSkills(text: string): void {
  const slug = COMMAND.exec(text)?.[1];
  const connection = useConnectionStore.getState().result;
  if (slug === undefined || !connection || lookedFor.has(slug) || useSkillNames.getState().names.has(slug)) return;
  lookedFor.add(slug);
  if (!looking) void look(connection);
}

async function look({ client, deviceSn }: { client: LocalServerClient; deviceSn: string }): Promise<void> {
  const isOver = makeConnectionGuard(deviceSn);
  const own = (looking = Symbol("look"));
  try {
    const { items } = await client.getLocalSkillsInventory();
    if (!isOver()) keepSkillNames(readLocalSkills(items));
  } catch (error) {
    if (looking === own) lookedFor.clear();
    console.warn("[chat] the names of skills couldn't be loaded:", error);
  } finally {
    if (looking === own) looking = undefined;
  }
}

export function keepSkillNames(skills: readonly LocalSkill[]): void {
  const known = skills.map((skill) => [skill.slug, skill.display_name || skill.name] as const);
  useSkillNames.setState(({ names }) => ({ names: new Map([...names, ...known]) }));
  renameListed();
}

/** The row of a conversation, with the names of the skills with which it begins. What the user calls it stays. */
export const withSkillNames = (row: Conversation): Conversation =>
  withChanges(row, {
    lastMessage: nameSkills(row.lastMessage),
    ...(row.titleSource !== "rename" && { title: nameSkills(row.title) }),
  });

/** Conversations that were listed before the names were there. */
function renameListed(): void {
  useChatStore.setState(({ conversationsByAgent: before }) => {
    const lists = Object.entries(before).map(([agentId, rows]) => [agentId, rows.map(withSkillNames)] as const);
    const isSame = lists.every(([agentId, rows]) => rows.every((row, at) => row === before[agentId]?.[at]));
    return isSame ? {} : { conversationsByAgent: Object.fromEntries(lists) };
  });
}

/** Another device may call others by the same words. */
export function forgetSkillNames(): void {
  lookedFor.clear();
  looking = undefined;
  useSkillNames.setState({ names: new Map() });
}
