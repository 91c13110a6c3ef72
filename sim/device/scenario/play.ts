import type { ReplyCards } from "#shared/chat-history.ts";
import {
  callTool,
  compact,
  delegate,
  deliver,
  showCard,
  showReplyCards,
  streamText,
  updateTodo,
  withdrawText,
} from "./items.ts";
import type { Step } from "./steps.ts";
import { accountFrame, chatFrame, enterPhase, type Play, type Turn } from "./turn.ts";
import { applySteers, endTurn, failTurn } from "./turn-end.ts";

export function* playTurn(turn: Turn, steps: Step[]): Play {
  yield chatFrame(turn, "turn.start", { session_id: turn.sessionId, agent_id: turn.agentId });
  yield accountFrame(turn, "turn.start");
  yield* enterPhase(turn, "thinking");
  yield* playSteps(turn, steps);
  if (!turn.over) yield* endTurn(turn, "stop");
}

function* playSteps(turn: Turn, steps: Step[]): Play {
  for (const step of steps) {
    yield* applySteers(turn);
    yield* playStep(turn, step);
    if (turn.over) return;
  }
}

function* playStep(turn: Turn, step: Step): Play {
  if ("think" in step) {
    yield* enterPhase(turn, "thinking");
    yield* streamText(turn, "reasoning", step.think, step);
  } else if ("say" in step) {
    yield* enterPhase(turn, "replying");
    yield* streamText(turn, "text", step.say, step);
  } else if ("tool" in step) {
    yield* enterPhase(turn, "tool", step.tool);
    yield* callTool(turn, step);
  } else if ("sees" in step) {
    yield* callTool(turn, { tool: "camera_look", result: step.sees });
  } else if ("uses" in step) {
    // In what was said long ago there was an account.
    yield* callTool(turn, { tool: step.action, provider: step.uses, result: step.result });
    yield* playSteps(turn, step.works ?? []);
  } else if ("approve" in step) yield* askUser(turn, "approval", step.approve, step.on, step.card);
  else if ("ask" in step) yield* askUser(turn, "clarify", step.ask, step.on);
  else if ("computer" in step) {
    const told = yield { computer: step };
    const { computer, params = {}, label } = step;
    const isDone = told !== undefined && (JSON.parse(told) as { ok?: boolean }).ok === true;
    yield* enterPhase(turn, "tool", computer);
    const tool = `computer_${computer.replace(/[.-]/g, "_")}`;
    const args = { ...params, ...(step.on !== undefined && { on: step.on }) };
    const status = isDone ? "success" : "error";
    yield* callTool(turn, { tool, args, result: (told ?? "").slice(0, 4000), status, ...(label && { label }) });
    if (step.reads) yield* playSteps(turn, step.reads(JSON.parse(told ?? "{}") as Record<string, unknown>));
  } else if ("todo" in step) yield* updateTodo(turn, step.todo);
  else if ("delegate" in step) yield* delegate(turn, step);
  else if ("card" in step) yield* showCard(turn, step.card);
  else if ("show" in step) yield* showReplyCards(turn, step.show);
  else if ("make" in step) yield* deliver(turn, step.make);
  else if ("compact" in step) {
    yield* enterPhase(turn, "compressing");
    yield* compact(turn, step);
  } else if ("reset" in step) yield* withdrawText(turn);
  else if ("fail" in step) yield* failTurn(turn, { message: "", recoverable: false, ...step.fail });
  else if ("end" in step) yield* endTurn(turn, step.end);
  else if ("drop" in step) {
    const { drop: how, ...where } = step;
    yield { drop: { how, ...where } };
  } else if ("hold" in step) yield { hold: step.hold };
  else if ("look" in step) {
    let found: Step[] = [];
    yield { until: step.look().then((steps) => (found = steps)) };
    yield* playSteps(turn, found);
  } else if ("act" in step) step.act();
  else if ("wait" in step) yield { pause: step.wait };
  else yield { socket: "chat", frame: step.frame as never };
}

/** The question is a text item of the turn; the answer names that item. */
function* askUser(
  turn: Turn,
  kind: "approval" | "clarify",
  question: string,
  on: Record<string, Step[]>,
  card: ReplyCards = {},
): Play {
  yield* enterPhase(turn, "clarify");
  const itemId = `i${turn.items + 1}`;
  yield* streamText(turn, "text", question, {});
  const asked = Object.entries(card).map(([name, data]) => [name, Object.assign({ questionItemId: itemId }, data)]);
  if (asked.length > 0) yield* showReplyCards(turn, Object.fromEntries(asked) as ReplyCards);
  const id = `${turn.turnId}-${kind}-${itemId}`;
  const tell = (state: string) => chatFrame(turn, kind, { [`${kind}_id`]: id, state });
  turn.waiting = { kind, id, itemId };
  yield tell("pending");
  const answer = yield { answer: kind, choices: Object.keys(on) };
  turn.waiting = null;
  yield tell("resolved");
  yield* playSteps(turn, meantBy(answer ?? "", kind, on) ?? on.else ?? []);
}

const CONSENT =
  /^(?:yes|yeah|yep|sure|ok(?:ay)?|go ahead|do it|please do|好的?|可以|是的?|行|同意|zustimmen|aprobar|approuver|approva|承認|승인)(?:[\s,]+(?:please|do it|go ahead|thanks?|thank you))*[\s!.。！]*$/;

/** Who types instead of pressing a button says yes in other words, or only a part of a choice. */
function meantBy(answer: string, kind: "approval" | "clarify", on: Record<string, Step[]>): Step[] | undefined {
  const said = plain(answer);
  const choices = Object.entries(on).filter(([choice]) => choice !== "else");
  const named = choices.find(([choice]) => plain(choice) === said);
  if (named) return named[1];
  if (kind === "approval") return CONSENT.test(said) ? choices[0]?.[1] : undefined;
  const near = said.length > 2 ? choices.filter(([choice]) => plain(choice).includes(said)) : [];
  return near.length === 1 ? near[0]?.[1] : undefined;
}

const plain = (text: string) => text.trim().toLowerCase();
