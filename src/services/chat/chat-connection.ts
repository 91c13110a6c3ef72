import {
  boundedId,
  CHAT_FRAME_TYPES,
  type ChatEvent,
  CONTRACT_MISMATCH_CLOSE_CODE,
  LIFECYCLE_TURN_ID_MAX_CHARS,
  SOCKET_ROLES,
  type SocketRole,
} from "#shared/chat-protocol.ts";
import { newestQuestion, SessionBoundaryError } from "#src/utils/session/index.ts";
import { ChatClient } from "./chat-client.ts";
import {
  captureDeviceSessionScope,
  ContractVersionMismatchError,
  DeviceUnboundError,
  isContractMismatchActive,
  isSessionDeadError,
  type LocalServerClient,
  useContractMismatchStore,
} from "../local-server/index.ts";
import { ResumeAnswers } from "./resume-answers.ts";
import { SocketClient, type SocketStatus } from "./socket-client.ts";

/** The session that a socket serves. */
export type ChatConnectionBinding = { agentId: string | null; sessionId: string | null };
type Bound = { agentId: string; sessionId: string };

/** What the connection has to know of the page, and what it tells it. */
export type ChatPage = {
  /** The connected device, while a chat can be opened to it. */
  device: () => LocalServerClient | undefined;
  /** The conversation that is shown. */
  selection: () => ChatConnectionBinding;
  belongsToAgent: (sessionId: string, agentId: string) => boolean;
  /** No turn runs there that a new socket would interrupt. */
  isIdle: (sessionId: string) => boolean;
  epoch: () => number;
  /** The socket turns to a session that another one may have served so far. */
  take: (sessionId: string) => void;
  onFrame: (event: ChatEvent, sessionId: string) => void;
  onStatus: (status: SocketStatus) => void;
};

const isSame = (a: ChatConnectionBinding | undefined, b: ChatConnectionBinding | undefined) =>
  a?.agentId === b?.agentId && a?.sessionId === b?.sessionId;

/** With these it is no use to try again before something has changed. */
const isFinal = (error: unknown): boolean =>
  error instanceof SessionBoundaryError ||
  error instanceof DeviceUnboundError ||
  error instanceof ContractVersionMismatchError ||
  isSessionDeadError(error);

/** Says what a socket is for. Other parameters of the address stay. */
export function buildV1Url(address: string, role: SocketRole): string {
  const url = new URL(address);
  for (const [name, value] of Object.entries(SOCKET_ROLES[role])) {
    if (value === null) url.searchParams.delete(name);
    else url.searchParams.set(name, value);
  }
  return url.href;
}

/** The page's one socket for the conversation that the user has in front of them. */
export class ChatConnection {
  readonly client: ChatClient;
  readonly #page: ChatPage;
  readonly #answers: ResumeAnswers;
  #bound: Bound | undefined;
  /** Where the socket leads. */
  #way = { deviceSn: "", host: "" };
  /** Settles with the first attempt for what is bound now. */
  #opening: Promise<void> | undefined;
  /** Of several wishes only the last one counts. */
  readonly #wishes = newestQuestion();

  constructor(page: ChatPage) {
    this.#page = page;
    // It never gives up by itself: each attempt asks for the address anew, and so goes the way that then leads there.
    const socket = new SocketClient({ maxReconnectAttempts: Infinity });
    socket.onStatusChange((status) => page.onStatus(status));
    this.client = new ChatClient(socket);
    this.#answers = new ResumeAnswers(this.client);
    this.client.onClose((code) => {
      if (code === CONTRACT_MISMATCH_CLOSE_CODE) useContractMismatchStore.getState().reportMismatch();
    });
    for (const type of CHAT_FRAME_TYPES) this.client.on(type, (event) => this.#take(event));
  }

  get binding(): ChatConnectionBinding {
    return this.#bound ?? { agentId: null, sessionId: null };
  }

  /**
   * Turns the socket to what is shown. `anew` doesn't wait for the next attempt of a socket that is down, and moves one
   * that is up to the way that is better by now; between two turns, unless its own way `isLost`.
   */
  follow({ anew = false, isLost = false } = {}): Promise<void> {
    return this.#wishes.ask(async (isNewest) => {
      if (!this.#canConnect()) return;
      const { agentId, sessionId } = this.#page.selection();
      const next = agentId !== null && sessionId !== null ? { agentId, sessionId } : undefined;
      if (isSame(next, this.#bound) && (!anew || (this.client.isConnected() && !this.#hasToMove(isLost)))) return;
      if (this.#bound && !isSame(next, this.#bound)) {
        // Who only passes by another conversation keeps the socket; so does a message that has turned it meanwhile.
        await Promise.resolve();
        if (!isNewest() || isSame(next, this.#bound)) return;
      }
      if (next) this.#page.take(next.sessionId);
      await this.#bind(next);
    });
  }

  /** Settles when the socket is open and serves exactly this session; fails otherwise. */
  async ensure(agentId: string, sessionId: string): Promise<void> {
    this.#require(agentId, sessionId);
    const wanted = { agentId, sessionId };
    if (isSame(wanted, this.#bound)) await this.#opening;
    if (!isSame(wanted, this.#bound) || !this.client.isAlive()) await this.#bind(wanted);
    if (isSame(wanted, this.#bound) && this.client.isConnected()) return;
    const { agentId: agent, sessionId: session } = this.binding;
    throw new Error(
      `[chat-connection] expected binding agent=${agentId} session=${sessionId}, bound agent=${agent} session=${session}`,
    );
  }

  /** A new socket for the same session, if that is still what is shown. */
  async renew(expected: ChatConnectionBinding): Promise<void> {
    const bound = this.#bound;
    if (!bound || !this.#canConnect() || !isSame(bound, expected) || !isSame(this.#page.selection(), expected)) return;
    await this.#bind(bound);
  }

  /** A new socket that asks what became of a message. `onPrepared` gets the number of that question. */
  async recover(agentId: string, sessionId: string, onPrepared: (generation: number) => boolean): Promise<void> {
    if (!this.#canConnect()) throw new Error("[chat-connection] connection store is not ready for delivery recovery");
    this.client.disconnect();
    if (!onPrepared(this.client.reserveNextResumeGeneration())) {
      this.#bound = undefined;
      void this.follow();
      throw new Error("[chat-connection] delivery receipt disappeared before recovery");
    }
    await this.#bind({ agentId, sessionId });
  }

  /** Follows a turn that the device has started by itself. False when the socket doesn't serve its session. */
  followTurn(agentId: string, sessionId: string, turnId: string): boolean {
    const asked = { agentId, sessionId };
    if (!boundedId(turnId, LIFECYCLE_TURN_ID_MAX_CHARS) || !this.#serves(asked)) return false;
    return isSame(this.#page.selection(), asked) && this.#answers.follow(turnId);
  }

  settleTurn(turnId: string): void {
    this.#answers.settle(turnId);
  }

  /** Where a socket of that role for that session is opened. */
  async address(agentId: string, sessionId: string, role: SocketRole): Promise<string> {
    const device = this.#require(agentId, sessionId);
    return buildV1Url(await device.buildChatWsUrl(agentId, sessionId), role);
  }

  disconnect(): void {
    this.#wishes.drop();
    void this.#bind(undefined);
  }

  #canConnect(): boolean {
    return this.#page.device() !== undefined && !isContractMismatchActive();
  }

  #hasToMove(isLost: boolean): boolean {
    const device = this.#page.device();
    // Another device has other conversations.
    if (!device || !this.#bound || device.deviceSn !== this.#way.deviceSn) return false;
    if (new URL(device.baseUrl).host === this.#way.host) return false;
    return isLost || this.#page.isIdle(this.#bound.sessionId);
  }

  #require(agentId: string, sessionId: string): LocalServerClient {
    if (isContractMismatchActive()) {
      throw new ContractVersionMismatchError(useContractMismatchStore.getState().mismatch?.serverContractVersion);
    }
    if (!this.#page.belongsToAgent(sessionId, agentId)) {
      throw new Error(`[chat-connection] session ${sessionId} does not belong to agent ${agentId}`);
    }
    const device = this.#page.device();
    if (!device) throw new Error("[chat-connection] connection store is not ready for chat ws");
    return device;
  }

  #serves = (asked: Bound): boolean => isSame(this.#bound, asked) && this.client.isConnected();

  #bind(next: Bound | undefined): Promise<void> {
    this.client.disconnect();
    this.#answers.reset();
    this.#bound = next;
    this.client.setSessionHint(next?.agentId, next?.sessionId, this.#page.epoch());
    this.#opening = next && this.client.connect(() => this.#addressFor(next));
    return this.#opening ?? Promise.resolve();
  }

  async #addressFor(bound: Bound): Promise<string> {
    try {
      const address = await this.address(bound.agentId, bound.sessionId, "focused-main");
      this.#way = { deviceSn: this.#page.device()?.deviceSn ?? "", host: new URL(address).host };
      return address;
    } catch (error) {
      console.warn("[chat-connection] the chat's address can't be had:", error);
      if (isFinal(error) && this.#bound === bound) this.disconnect();
      throw error;
    }
  }

  #take(event: ChatEvent): void {
    const { type, data } = event;
    if (type === "capabilities" || data["code"] === "contract_version_mismatch") {
      const { noteServerCapabilities, reportMismatch } = useContractMismatchStore.getState();
      captureDeviceSessionScope()?.commit(() =>
        type === "capabilities" ? noteServerCapabilities(data["contract_version"]) : reportMismatch(),
      );
    }
    if (type === "turn.resume.ack" && !this.#answers.takes(event)) return;
    // The listeners before may have turned the socket elsewhere.
    if (this.#bound) this.#page.onFrame(event, this.#bound.sessionId);
  }
}
