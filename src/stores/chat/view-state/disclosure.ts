import { useMemo, useState } from "react";
import { create } from "zustand";
import { boundedCopy } from "#shared/bounded-map.ts";
import { chatViewKey, type ChatViewScope } from "./scope.ts";

type TurnDisclosure = {
  /** What the user opened (true) or closed, the latest change last. */
  choices: ReadonlyMap<string, boolean>;
  /** The user looked into the turn, so it doesn't fold by itself. */
  inspected: boolean;
};
type ScopeDisclosure = { turns: ReadonlyMap<string, TurnDisclosure> };

const UNTOUCHED: TurnDisclosure = { choices: new Map(), inspected: false };

export const useChatDisclosureStore = create<{ scopes: ReadonlyMap<string, ScopeDisclosure>; reset: () => void }>(
  (set) => ({ scopes: new Map(), reset: () => set({ scopes: new Map() }) }),
);

function changeTurn(scope: ChatViewScope, turnKey: string, change: (turn: TurnDisclosure) => TurnDisclosure): void {
  useChatDisclosureStore.setState((state) => {
    const key = chatViewKey(scope);
    const turns = state.scopes.get(key)?.turns ?? new Map<string, TurnDisclosure>();
    const turn = turns.get(turnKey) ?? UNTOUCHED;
    const changed = change(turn);
    if (changed === turn) return state;
    return { scopes: boundedCopy(state.scopes).set(key, { turns: boundedCopy(turns).set(turnKey, changed) }) };
  });
}

/** The explicit choice for a target of a turn: "turn", "item:" or "group:" with the id of a tool item. */
export function setChatDisclosure(
  scope: ChatViewScope,
  turnKey: string,
  targetKey: string,
  next: boolean,
  defaultExpanded: boolean,
): void {
  changeTurn(scope, turnKey, ({ choices, inspected }) => ({
    choices: boundedCopy(choices).set(targetKey, next),
    inspected: inspected || next !== defaultExpanded,
  }));
}

export type ProtectChatTurn = (scope: ChatViewScope, turnKey: string, reason: string) => void;
export const protectChatTurn: ProtectChatTurn = (scope, turnKey) => {
  changeTurn(scope, turnKey, (turn) => (turn.inspected ? turn : { ...turn, inspected: true }));
};

function useTurnDisclosure(scope: ChatViewScope | undefined, turnKey: string): TurnDisclosure | undefined {
  const key = scope && chatViewKey(scope);
  return useChatDisclosureStore(({ scopes }) => (key ? scopes.get(key)?.turns.get(turnKey) : undefined));
}

/** State of views that stand alone, such as previews. It counts only for the target it was made for. */
function useLocalDisclosure(identity: string) {
  const [held, setHeld] = useState<{ identity: string; choice?: boolean; inspected: boolean }>();
  const current = held?.identity === identity ? held : undefined;
  return {
    choice: current?.choice,
    inspected: current?.inspected ?? false,
    choose: (choice: boolean) => setHeld({ identity, choice, inspected: true }),
    inspect: () => setHeld({ ...current, identity, inspected: true }),
  };
}

export function useChatDisclosure(
  scope: ChatViewScope | undefined,
  turnKey: string,
  targetKey: string,
  defaultExpanded: boolean,
) {
  const turn = useTurnDisclosure(scope, turnKey);
  const local = useLocalDisclosure(JSON.stringify([turnKey, targetKey]));
  const choice = scope ? turn?.choices.get(targetKey) : local.choice;
  const inspected = scope ? (turn?.inspected ?? false) : local.inspected;
  const expanded = choice ?? ((targetKey === "turn" && inspected) || defaultExpanded);
  return {
    expanded,
    inspected,
    setExpanded: (next: boolean) => {
      if (scope) setChatDisclosure(scope, turnKey, targetKey, next, defaultExpanded);
      else local.choose(next);
    },
    protect(reason: string) {
      if (targetKey === "turn" && !expanded) return;
      if (scope) protectChatTurn(scope, turnKey, reason);
      else local.inspect();
    },
  };
}

const NONE: ReadonlySet<string> = new Set();

export function useOpenToolDetails(
  scope: ChatViewScope | undefined,
  turnKey: string,
  itemIds: readonly string[],
): ReadonlySet<string> {
  const choices = useTurnDisclosure(scope, turnKey)?.choices;
  return useMemo(() => {
    const open = itemIds.filter((id) => choices?.get(`item:${id}`));
    return open.length > 0 ? new Set(open) : NONE;
  }, [choices, itemIds]);
}

/** A run of tool items follows the newest choice made for any of them, as it can gain members in front. */
export function useChatToolGroupDisclosure(
  scope: ChatViewScope | undefined,
  turnKey: string,
  itemIds: readonly string[],
  inheritedOpen: boolean,
) {
  const choices = useTurnDisclosure(scope, turnKey)?.choices;
  const local = useLocalDisclosure(turnKey);
  const [first] = itemIds;
  const shared = scope && first !== undefined;
  const choice = useMemo(() => {
    const targets = new Set(itemIds.map((id) => `group:${id}`));
    return [...(choices ?? [])].findLast(([target]) => targets.has(target))?.[1];
  }, [choices, itemIds]);
  return {
    expanded: (shared ? choice : local.choice) ?? inheritedOpen,
    setExpanded: (next: boolean) => {
      if (shared) setChatDisclosure(scope, turnKey, `group:${first}`, next, inheritedOpen);
      else local.choose(next);
    },
  };
}
