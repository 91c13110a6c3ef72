import { useMemo } from "react";
import { list, openRecord, or, record, text } from "#shared/readers.ts";
import type { Conversation } from "#src/utils/chat/converters/conversation.ts";
import { nameSkills } from "#src/stores/chat/skill-names.ts";
import { textSoFar } from "#src/utils/chat/timeline/body.ts";
import type { Message } from "#src/utils/chat/timeline/records.ts";
import type { TurnState } from "#src/stores/chat/turn-state.ts";
import { producedFilesView } from "#src/utils/chat-text/produced-files-view.ts";
import type { OfficeAgent } from "../domain/office-agent.ts";
import { chatStore, turnStore, useWhileShown } from "../while-shown.ts";
import { boundedText } from "./bounded-text.ts";
import { wordsOf } from "./words-of.ts";
import { type Questions, useQuestions } from "../talk/use-question.ts";
import { useTurnsElsewhere } from "./turns-elsewhere.ts";

export type OfficeWorkStatus = "running" | "attention" | "failed" | "completed" | "idle";
/** What an agent is working on, as the chat has it. Nothing here changes a chat. */
export interface OfficeAgentWork {
  agentId: string;
  conversationId?: string;
  status: OfficeWorkStatus;
  title?: string;
  currentStep?: string;
  toolName?: string;
  progress?: { completed: number; total: number };
  latestOutput?: string;
  /** What it wants to know before it goes on. */
  question?: string;
  producedFileCount: number;
  startedAt?: number;
  updatedAt?: number;
}

export const MAX_MESSAGES_PER_WORK_ITEM = 40;
const MAX_WORK_TITLE_LENGTH = 80;
const MAX_WORK_STEP_LENGTH = 80;
const MAX_OUTPUT_PREVIEW_LENGTH = 160;
/** Whoever answers has to know when it has been written to its end. */
const MAX_QUESTION_LENGTH = 2000;

const statuses: Record<OfficeAgent["state"], OfficeWorkStatus> = {
  thinking: "running",
  tool: "running",
  replying: "running",
  clarify: "attention",
  error: "failed",
  done: "completed",
  idle: "idle",
};

type RunningTurns = Pick<TurnState, "turnIdToSession" | "agentBySession" | "turnTimingBySession">;
interface ActiveSession {
  sessionId: string;
  startedAt?: number;
  updatedAt?: number;
}
/** The running session of each agent; of several, the one in which something happened last. */
export function activeSessionsByAgent({
  turnIdToSession,
  agentBySession,
  turnTimingBySession,
}: RunningTurns): Map<string, ActiveSession> {
  const active = new Map<string, ActiveSession>();
  for (const [turnId, sessionId] of turnIdToSession) {
    const agentId = agentBySession.get(sessionId);
    if (!agentId) continue;
    const timing = turnTimingBySession.get(sessionId);
    const candidate =
      timing?.turnId === turnId
        ? { sessionId, startedAt: timing.startedAt, updatedAt: timing.lastActivityAt }
        : { sessionId };
    if ((candidate.updatedAt ?? 0) >= (active.get(agentId)?.updatedAt ?? 0)) active.set(agentId, candidate);
  }
  return active;
}

interface Step {
  label: string;
  isDone: boolean;
  isCurrent: boolean;
}
const taskSteps = openRecord({ steps: list(record({ label: or(text(), ""), status: or(text(), "") })) });
const subTasks = list(record({ label: or(text(), ""), status: or(text(), "") }));
/** What a reply has planned: its list, the steps of its task, or what it has given to others. Each has words of its own. */
function stepsOf(message: Message | undefined): readonly Step[] | undefined {
  const read = (steps: readonly { label: string; status: string }[], done: string, current: string): Step[] =>
    steps.map(({ label, status }) => ({ label, isDone: status === done, isCurrent: status === current }));
  const { todoList, task, subTasks: given } = message ?? {};
  if (todoList) {
    const items = todoList.items.map(({ content, status }) => ({ label: content, status }));
    return read(items, "completed", "in_progress");
  }
  const steps = taskSteps(task)?.steps ?? [];
  if (steps.length) return read(steps, "completed", "in-progress");
  const others = subTasks(given) ?? [];
  return others.length ? read(others, "succeeded", "running") : undefined;
}
export function messageProgress(message: Message | undefined): { completed: number; total: number } | undefined {
  const steps = stepsOf(message);
  return steps && { completed: steps.filter(({ isDone }) => isDone).length, total: steps.length };
}
export const messageCurrentStep = (message: Message | undefined): string | undefined =>
  boundedText(stepsOf(message)?.find(({ isCurrent }) => isCurrent)?.label, MAX_WORK_STEP_LENGTH);

export const newestConversation = (conversations: readonly Conversation[]): Conversation | undefined =>
  conversations.reduce<Conversation | undefined>(
    (newest, one) => (newest && newest.updatedAt >= one.updatedAt ? newest : one),
    undefined,
  );
const timeOf = (message: Message | undefined): number | undefined =>
  (message && Date.parse(message.createdAt)) || undefined;

export interface OfficeWorkSources extends RunningTurns {
  agents: readonly OfficeAgent[];
  conversationsByAgent: Readonly<Record<string, readonly Conversation[]>>;
  messagesByConv: Readonly<Record<string, readonly Message[]>>;
  questions: Questions;
}
export interface OfficeWorkProjection {
  byAgent: ReadonlyMap<string, OfficeAgentWork>;
  activeCount: number;
  attentionCount: number;
}

export function projectOfficeAgentWork(sources: OfficeWorkSources): OfficeWorkProjection {
  const active = activeSessionsByAgent(sources);
  const byAgent = new Map(
    sources.agents.map((agent) => [agent.id, workOf(agent, active.get(agent.id), sources)] as const),
  );
  const count = (wanted: OfficeWorkStatus) => [...byAgent.values()].filter(({ status }) => status === wanted).length;
  return { byAgent, activeCount: count("running"), attentionCount: count("attention") };
}

function workOf(
  { id: agentId, state, toolName }: OfficeAgent,
  session: ActiveSession | undefined,
  { conversationsByAgent, messagesByConv, questions }: OfficeWorkSources,
): OfficeAgentWork {
  const conversations = conversationsByAgent[agentId] ?? [];
  const conversation = conversations.find(({ id }) => id === session?.sessionId) ?? newestConversation(conversations);
  const messages = (conversation ? (messagesByConv[conversation.id] ?? []) : []).slice(-MAX_MESSAGES_PER_WORK_ITEM);
  const asked = messages.findLastIndex(
    ({ role, userStatus, content }) => role === "user" && userStatus !== "failed" && content.trim() !== "",
  );
  const question = messages[asked];
  const turn = asked < 0 ? messages : messages.slice(asked);
  const filesOf = (message: Message | undefined) => producedFilesView(message?.chatAttachments).length;
  const reply = turn.findLast(
    (message) =>
      message.role === "agent" && !message.aborted && (message.content.trim() !== "" || filesOf(message) > 0),
  );
  // Another task may be the one that goes on. Answers, and what waits behind the question, stand below the reply that asks.
  const asking = messagesByConv[questions[agentId] ?? ""]?.findLast(({ role }) => role === "agent");
  const planned = turn.findLast((message) => message.role === "agent" && stepsOf(message) !== undefined);
  const found = {
    conversationId: conversation?.id,
    title: boundedText(question ? nameSkills(question.content) : conversation?.title, MAX_WORK_TITLE_LENGTH),
    currentStep: messageCurrentStep(planned),
    toolName: toolName || undefined,
    progress: messageProgress(planned),
    latestOutput: reply && boundedText(wordsOf(reply), MAX_OUTPUT_PREVIEW_LENGTH),
    question: asking && boundedText(textSoFar(asking), MAX_QUESTION_LENGTH),
    startedAt: session?.startedAt,
    updatedAt: session?.updatedAt ?? timeOf(reply) ?? timeOf(question) ?? conversation?.updatedAt,
  };
  const known = Object.fromEntries(Object.entries(found).filter(([, value]) => value !== undefined));
  return { agentId, status: statuses[state], producedFileCount: filesOf(reply), ...known };
}

/** Follows the chat for as long as the office is looked at. */
export function useOfficeAgentWorkProjection(agents: readonly OfficeAgent[]): OfficeWorkProjection {
  const conversationsByAgent = useWhileShown(chatStore, (state) => state.conversationsByAgent);
  const messagesByConv = useWhileShown(chatStore, (state) => state.messagesByConv);
  const turnIdToSession = useWhileShown(turnStore, (state) => state.turnIdToSession);
  const agentBySession = useWhileShown(turnStore, (state) => state.agentBySession);
  const turnTimingBySession = useWhileShown(turnStore, (state) => state.turnTimingBySession);
  const questions = useQuestions(agents.map(({ id }) => id));
  const elsewhere = useTurnsElsewhere(agents, { turnIdToSession, agentBySession, questions }, messagesByConv);
  return useMemo(
    () =>
      projectOfficeAgentWork({
        agents,
        conversationsByAgent,
        messagesByConv: { ...messagesByConv, ...elsewhere },
        turnIdToSession,
        agentBySession,
        turnTimingBySession,
        questions,
      }),
    [
      agents,
      conversationsByAgent,
      messagesByConv,
      elsewhere,
      turnIdToSession,
      agentBySession,
      turnTimingBySession,
      questions,
    ],
  );
}
