import {
  boundedId,
  type ChatEvent,
  CLIENT_MSG_ID_PATTERN,
  type ClientFrame,
  type ClientFrameType,
  MAX_CLIENT_MSG_ID_CHARS,
} from "#shared/chat-protocol.ts";
import { i18n } from "#src/i18n/index.ts";
import { assertChatSendContext } from "#src/utils/chat/context.ts";
import type { WireQuote } from "#src/utils/chat/converters/quotes.ts";
import { isGuideWelcomeTrigger } from "#src/utils/chat/guide-welcome.ts";
import type { ChatSendContext } from "#src/utils/chat/timeline/records.ts";
import { isValidQuestionItemId, isValidTurnIntent } from "./chat-frames.ts";
import { EventSocket } from "./event-socket.ts";
import { ResumeCorrelations } from "./resume-correlations.ts";
import { SocketClient } from "./socket-client.ts";

export type SessionHint = { agentId: string; sessionId: string | null; epoch: number };

/** What one message carries to the device. */
export type ChatSend = {
  content: string;
  attachments?: readonly object[] | undefined;
  media?: readonly object[] | undefined;
  connectorContext?: object | undefined;
  quoted?: WireQuote | undefined;
  quotes?: readonly WireQuote[] | undefined;
  responseMode?: string | undefined;
  goal?: { text?: string } | undefined;
  cameraVisualReference?: unknown;
  context?: ChatSendContext | undefined;
  clientMsgId?: string | undefined;
  turnId?: string | undefined;
};

type Skip = { agentId: string; sessionId: string; hintGeneration: number | null; expiresAt: number };
const SKIP_MS = 10_000;

/** Speaks the chat protocol over one socket and binds that socket to one session. */
export class ChatClient extends EventSocket {
  readonly #resumes = new ResumeCorrelations();
  #hint: SessionHint | undefined;
  #hintGeneration = 0;
  #skip: Skip | undefined;

  constructor(socket = new SocketClient()) {
    super(socket, "[chat]");
    socket.onStatusChange((status) => {
      if (status === "connected") this.#afterOpen();
    });
  }

  /** Starts a turn and answers its id. Throws when the message can't go out; nothing waits here. */
  sendChat(message: ChatSend): string {
    assertChatSendContext(message.context);
    const turnId = message.turnId ?? `turn-${crypto.randomUUID()}`;
    if (!this.#send("chat.send", sendData(message, turnId, i18n.language))) {
      throw new Error("[chat] sendChat failed: socket not open");
    }
    return turnId;
  }

  /** Answers the question that a turn waits on. */
  answer(turnId: string, questionItemId: string, text: string, clientMsgId: string): boolean {
    if (!isValidTurnIntent(turnId, text, clientMsgId) || !isValidQuestionItemId(questionItemId)) return false;
    return this.#send("chat.answer", {
      turn_id: turnId,
      question_item_id: questionItemId,
      text,
      client_msg_id: clientMsgId,
    });
  }

  /** Puts a remark into a running turn. */
  steer(turnId: string, text: string, clientMsgId: string): boolean {
    if (!isValidTurnIntent(turnId, text, clientMsgId)) return false;
    return this.#send("chat.steer", { turn_id: turnId, text, client_msg_id: clientMsgId });
  }

  interrupt(turnId: string): boolean {
    return this.#send("chat.cancel", { turn_id: turnId });
  }

  /** The session whose running turn is asked for after every opening. */
  setSessionHint(agentId: string | null | undefined, sessionId: string | null = null, epoch = 0): void {
    this.#hintGeneration++;
    this.#hint = agentId ? { agentId, sessionId, epoch } : undefined;
    const skip = this.#skip;
    if (skip?.hintGeneration === null && skip.agentId === agentId && skip.sessionId === sessionId) {
      skip.hintGeneration = this.#hintGeneration;
    } else {
      this.#skip = undefined;
    }
  }

  getSessionHint(): SessionHint | undefined {
    return this.#hint;
  }

  /** A session that was made a moment ago has no turn to ask for: the next opening for it sends no resume. */
  skipNextAutoResume(agentId: string, sessionId: string): void {
    this.#skip = { agentId, sessionId, hintGeneration: null, expiresAt: Date.now() + SKIP_MS };
  }

  sendResume(): boolean {
    return this.sendResumeWithGeneration() !== null;
  }

  /**
   * The number that the answer will carry as "client_resume_generation"; null when none was sent. A question that is
   * repeated keeps its number.
   */
  sendResumeWithGeneration(expectedTurnId?: string, repeated?: number): number | null {
    const hint = this.#hint;
    if (!hint) return null;
    const { agentId, sessionId, epoch } = hint;
    const data = { agent_id: agentId, epoch, ...(sessionId !== null && { session_id: sessionId }) };
    return this.#resumes.track(() => this.#send("chat.resume", data), Date.now(), boundedId(expectedTurnId), repeated);
  }

  reserveNextResumeGeneration(): number {
    return this.#resumes.reserve();
  }

  takeResumeCorrelation(data: Record<string, unknown>): number | undefined {
    return this.#resumes.take(data["turn_id"]);
  }

  #send(type: ClientFrameType, data: Record<string, unknown>): boolean {
    const frame: ClientFrame = { type, data };
    return this.socket.send(frame);
  }

  #afterOpen(): void {
    this.lastInboundFrameAt = 0;
    this.#resumes.clear();
    if (!this.#takeSkip()) this.sendResume();
  }

  #takeSkip(): boolean {
    const skip = this.#skip;
    this.#skip = undefined;
    return skip !== undefined && skip.hintGeneration === this.#hintGeneration && skip.expiresAt >= Date.now();
  }

  /** Answers may leave out what the socket was bound to. */
  protected override completed(event: ChatEvent): ChatEvent {
    const hint = this.#hint;
    const { data } = event;
    if (event.type === "turn.resume.ack") {
      const bound = hint && { agent_id: hint.agentId, session_id: hint.sessionId ?? undefined };
      const client_resume_generation = hint && this.takeResumeCorrelation(data);
      return { ...event, data: { ...bound, ...data, client_resume_generation } };
    }
    if (event.type === "chat.send.ack" && hint) {
      const session_id = boundedId(data["session_id"]) ?? hint.sessionId ?? undefined;
      const turn_id = boundedId(data["turn_id"]) ?? event.turn_id;
      return { ...event, data: { ...data, session_id, turn_id } };
    }
    return event;
  }
}

function sendData(message: ChatSend, turnId: string, locale: string): Record<string, unknown> {
  const { attachments, media, quotes, context, goal, responseMode, cameraVisualReference } = message;
  const quoted = quotes?.[0] ?? message.quoted;
  const isWelcome = isGuideWelcomeTrigger({
    context,
    media,
    attachments,
    quoted,
    responseMode,
    goal,
    cameraVisualReference,
  });
  const id = message.clientMsgId;
  const knownId = id !== undefined && id.length <= MAX_CLIENT_MSG_ID_CHARS && CLIENT_MSG_ID_PATTERN.test(id);
  return {
    turn_id: turnId,
    content: message.content,
    ...(attachments?.length && { attachments }),
    ...(media?.length && { media }),
    ...(message.connectorContext && { connector_context: message.connectorContext }),
    ...(quoted && { quoted }),
    ...(quotes?.length && { quotes }),
    ...(responseMode !== undefined && { response_mode: responseMode }),
    connector_direct_input: true,
    camera_observation_input: true,
    ...(cameraVisualReference !== undefined && { camera_visual_reference: cameraVisualReference }),
    ...(context?.length && { context }),
    ...(isWelcome && { guide_welcome_assistant_only: true }),
    ...(knownId && { client_msg_id: id, dedup_ack: true }),
    ...(locale && { locale }),
    ...(goal?.text && { goal }),
  };
}
