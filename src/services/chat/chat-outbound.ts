import {
  CHAT_FRAME_TYPES,
  type ChatEvent,
  CONTRACT_MISMATCH_CLOSE_CODE,
  type SocketRole,
} from "#shared/chat-protocol.ts";
import { Scope } from "#shared/scope.ts";
import { withinTime } from "#shared/within-time.ts";
import { ChatClient } from "./chat-client.ts";
import { LONGEST_SILENCE_MS } from "./event-socket.ts";
import { captureDeviceSessionScope, useContractMismatchStore } from "../local-server/index.ts";
import { ResumeAnswers } from "./resume-answers.ts";
import { SocketClient } from "./socket-client.ts";
import { TransientSlots } from "./transient-slots.ts";

/*
 * Sockets beside the focused one: for a single operation in another session, or for a session whose turn runs out of
 * sight.
 */

const SLOT_WAIT_MS = 10_000;
const OPENING_MS = 10_000;
const OPERATION_MS = 15_000;
const RECONNECTS = 5;

export type TransientSession = { agentId: string; sessionId: string };
export type AddressFor = (role: SocketRole) => Promise<string>;

const slots = new TransientSlots();
/** Who only listens doesn't stand in line. */
export const hasFreeSlot = (): boolean => slots.hasRoom;

/** Every further socket to a device's chat is made here. What it hears of the contract version counts for the page. */
export function createTransientChatClient(maxReconnectAttempts: number, heartbeatInterval = 0): ChatClient {
  const socket = new SocketClient({ maxReconnectAttempts, reconnectBaseDelay: 1000, heartbeatInterval });
  const client = new ChatClient(socket);
  const session = captureDeviceSessionScope();
  const contract = useContractMismatchStore.getState();
  const reportMismatch = () => void session?.commit(() => contract.reportMismatch());
  client.on("capabilities", ({ data }) => {
    session?.commit(() => contract.noteServerCapabilities(data["contract_version"]));
  });
  client.on("error", ({ data }) => {
    if (data["code"] === "contract_version_mismatch") reportMismatch();
  });
  client.onClose((code) => {
    if (code === CONTRACT_MISMATCH_CLOSE_CODE) reportMismatch();
  });
  return client;
}

/** One operation on a socket of its own. A socket that didn't open refuses what the operation sends. */
export async function withTransientChatConnection<Result>(
  { agentId, sessionId }: TransientSession,
  addressFor: AddressFor,
  operation: (client: ChatClient) => Result | Promise<Result>,
): Promise<Result> {
  const tooLate = (what: string) => () => new Error(`[chat-outbound] transient ${what} timed out`);
  await slots.acquire(SLOT_WAIT_MS);
  const client = createTransientChatClient(0);
  try {
    const address = await withinTime(OPERATION_MS, addressFor("transient-sender"), tooLate("URL"));
    client.skipNextAutoResume(agentId, sessionId);
    client.setSessionHint(agentId, sessionId);
    await withinTime(OPENING_MS, client.connect(address), tooLate("connection"));
    return await withinTime(OPERATION_MS, Promise.resolve(operation(client)), tooLate("operation"));
  } finally {
    client.disconnect();
    slots.release();
  }
}

/** A socket for a session that isn't shown: it sends, and it follows the session's turn through lost connections. */
export class BackgroundLine {
  readonly client = createTransientChatClient(RECONNECTS, LONGEST_SILENCE_MS);
  /** Others may end the line, too: by ending its life. */
  readonly life = new Scope();
  readonly #address: () => Promise<string>;

  constructor(addressFor: AddressFor, onFrame: (event: ChatEvent) => void) {
    // It does what the focused socket does, so its address asks for the same.
    this.#address = () => addressFor("focused-main");
    this.client.onReconnectExhausted(() => this.life.end());
    const answers = new ResumeAnswers(this.client);
    this.life.add(() => answers.reset());
    for (const type of CHAT_FRAME_TYPES) {
      this.client.on(type, (event) => {
        if (type === "turn.resume.ack" && !answers.takes(event)) return;
        onFrame(event);
        slots.callIn();
      });
    }
  }

  /** `canSpare` says when another session may have the slot. */
  async open(canSpare: () => boolean): Promise<void> {
    await slots.acquire();
    this.life.add(() => slots.release());
    this.life.add(slots.lend({ canSpare, giveUp: () => this.life.end() }));
    this.life.add(() => this.client.disconnect());
    await this.reopen();
  }

  /** Fails when the socket doesn't open in time; the line is then over. */
  async reopen(): Promise<void> {
    const late = () => new Error("[chat-outbound] transient connection timed out");
    const { promise: opened, resolve, reject } = Promise.withResolvers<void>();
    const attempt = this.life.child();
    attempt.add(this.client.on("capabilities", () => resolve()));
    attempt.add(() => reject(late()));
    const look = () => this.client.isConnected() && resolve();
    try {
      if (!this.life.ended) void this.client.connect(this.#address).then(look);
      await withinTime(OPENING_MS, opened, late);
      attempt.end();
    } catch (error) {
      this.life.end();
      throw error;
    }
  }
}
