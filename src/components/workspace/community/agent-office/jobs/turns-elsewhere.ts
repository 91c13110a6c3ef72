import { useContext, useEffect, useMemo, useRef, useState } from "react";
import { getCurrentLocalServerClient, useLocalServerClient } from "#src/stores/connection/index.ts";
import { toAppMessages } from "#src/utils/chat/converters/history-messages.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import type { Questions } from "../talk/use-question.ts";
import { OfficeShownContext } from "../while-shown.ts";

const LOOK_EVERY_MS = 4000;
const PAGE = 30;
/** Of a larger team nobody reads every row. */
const MOST_TURNS = 12;
type Messages = Readonly<Record<string, readonly Message[]>>;
type Running = {
  turnIdToSession: ReadonlyMap<string, string>;
  agentBySession: ReadonlyMap<string, string>;
  questions: Questions;
};

/**
 * The page has the messages of chats that are open. Of the other ones that somebody works in the device is asked, so that
 * one reads here what an agent is at, and what it wants to know.
 */
export function useTurnsElsewhere(
  agents: readonly OfficeAgent[],
  { turnIdToSession, agentBySession, questions }: Running,
  known: Messages,
): Messages {
  const client = useLocalServerClient();
  const isShown = useContext(OfficeShownContext);
  const [found, setFound] = useState<Messages>({});
  const lastLook = useRef(-Infinity);
  /** Of which chats the messages are kept. */
  const followed = useRef<readonly string[]>([]);
  const states = new Map(agents.map(({ id, state, toolName = "" }) => [id, `${state} ${toolName}`]));
  const wanted = [...turnIdToSession].flatMap(([turnId, session]) => {
    const agentId = agentBySession.get(session);
    const isKnown = known[session]?.some((message) => message.turnId === turnId);
    if (agentId === undefined || isKnown) return [];
    return [{ agentId, session, turnId, state: states.get(agentId), isAsking: questions[agentId] === session }];
  });
  // Asked again with each step that an agent takes.
  const asked = JSON.stringify(wanted.slice(-MOST_TURNS));
  useEffect(() => {
    const turns = JSON.parse(asked) as { agentId: string; session: string }[];
    followed.current = turns.map(({ session }) => session);
    if (!client || !isShown || turns.length === 0) return undefined;
    const look = () => {
      lastLook.current = performance.now();
      for (const { agentId, session } of turns)
        client.getChatSessionHistory(agentId, session, { limit: PAGE }).then(
          // Also after the next step: where many are at work, one comes before each answer.
          ({ messages }) =>
            getCurrentLocalServerClient() === client &&
            setFound((last) => {
              const kept = Object.entries(last).filter(([id]) => followed.current.includes(id));
              return { ...Object.fromEntries(kept), [session]: toAppMessages(messages) };
            }),
          // Then its row says less.
          () => {},
        );
    };
    const timer = setTimeout(look, Math.max(0, lastLook.current + LOOK_EVERY_MS - performance.now()));
    return () => clearTimeout(timer);
  }, [client, isShown, asked]);
  // What was read while a turn was running says nothing of its end.
  const sessions = wanted.map(({ session }) => session).join("\n");
  return useMemo(
    () => Object.fromEntries(sessions.split("\n").flatMap((id) => (found[id] ? [[id, found[id]]] : []))),
    [sessions, found],
  );
}
