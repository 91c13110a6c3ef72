import { TERMINAL_CLOSE_CODES } from "#shared/chat-protocol.ts";
import { Listeners } from "#shared/listeners.ts";
import { isRecord } from "#shared/readers.ts";
import { Scope } from "#shared/scope.ts";

export type SocketStatus = "connecting" | "connected" | "disconnected" | "error";

/** An address, or how to get one. It is asked for at each attempt, because the token in it grows old. */
export type SocketAddress = string | (() => string | Promise<string>);

/** Durations in milliseconds. */
export type SocketOptions = {
  /** Attempts after a failure before it gives up; 0 never tries again. */
  maxReconnectAttempts: number;
  reconnectBaseDelay: number;
  reconnectMaxDelay: number;
  connectTimeout: number;
  /** The longest silence of the other side before the socket counts as dead; 0 doesn't watch. */
  heartbeatInterval: number;
};

const DEFAULTS: SocketOptions = {
  maxReconnectAttempts: 5,
  reconnectBaseDelay: 1000,
  reconnectMaxDelay: 30_000,
  connectTimeout: 10_000,
  heartbeatInterval: 0,
};

const MAX_FRAME_CHARS = 16_777_216;
/** What handles a frame goes down into it, and would run out of stack. */
const MAX_FRAME_LEVELS = 200;
const MAX_NOTES = 20;

const isDeeperThan = (levels: number, value: unknown): boolean =>
  typeof value === "object" &&
  value !== null &&
  (levels === 0 || Object.values(value).some((inner) => isDeeperThan(levels - 1, inner)));

/** A socket of JSON frames that comes back by itself. One attempt at a time stands; what an older one does is void. */
export class SocketClient {
  readonly #options: SocketOptions;
  readonly #messages = new Listeners<[frame: unknown]>();
  readonly #statuses = new Listeners<[status: SocketStatus]>();
  readonly #closes = new Listeners<[code: number]>();
  readonly #exhaustions = new Listeners();
  #address: SocketAddress = "";
  #status: SocketStatus = "disconnected";
  #socket: WebSocket | undefined;
  /** Owns the socket, the timers and the waiting caller of the standing attempt. */
  #attempt = new Scope();
  #failures = 0;
  #notes = 0;
  #closedForGood = true;

  constructor(options: Partial<SocketOptions> = {}) {
    this.#options = { ...DEFAULTS, ...options };
  }

  readonly onMessage = (listener: (frame: unknown) => void) => this.#messages.add(listener);
  readonly onStatusChange = (listener: (status: SocketStatus) => void) => this.#statuses.add(listener);
  readonly onClose = (listener: (code: number) => void) => this.#closes.add(listener);
  readonly onReconnectExhausted = (listener: () => void) => this.#exhaustions.add(listener);

  /** Settles, and never fails, when the first attempt has opened, failed or given way to another. */
  connect(address: SocketAddress): Promise<void> {
    this.#address = address;
    this.#closedForGood = false;
    this.#failures = 0;
    return this.#open();
  }

  /** No more attempts until the next `connect`. */
  disconnect(): void {
    this.#closedForGood = true;
    this.#begin();
    this.#setStatus("disconnected");
  }

  isConnected(): boolean {
    return this.#status === "connected";
  }

  send(frame: object): boolean {
    if (this.#socket?.readyState !== WebSocket.OPEN) return false;
    this.#socket.send(JSON.stringify(frame));
    return true;
  }

  #begin(): Scope {
    const previous = this.#attempt;
    this.#attempt = new Scope();
    previous.end();
    return this.#attempt;
  }

  #open(): Promise<void> {
    const attempt = this.#begin();
    const { promise, resolve: settle } = Promise.withResolvers<void>();
    attempt.add(settle);
    this.#setStatus("connecting");
    if (!attempt.ended) void this.#openSocket(attempt, settle);
    return promise;
  }

  async #openSocket(attempt: Scope, settle: () => void): Promise<void> {
    const timeout = setTimeout(() => this.#fail(attempt), this.#options.connectTimeout);
    const settled = () => {
      clearTimeout(timeout);
      settle();
    };
    attempt.add(settled);
    try {
      const address = typeof this.#address === "string" ? this.#address : await this.#address();
      if (!attempt.ended) this.#listenTo(new WebSocket(address), attempt, settled);
    } catch {
      this.#fail(attempt);
    }
  }

  #listenTo(socket: WebSocket, attempt: Scope, onOpen: () => void): void {
    const detach = new AbortController();
    const { signal } = detach;
    this.#socket = socket;
    attempt.add(() => {
      detach.abort();
      this.#socket = undefined;
      socket.close();
    });
    const watchSilence = this.#silenceWatch(attempt);
    socket.addEventListener(
      "open",
      () => {
        onOpen();
        this.#failures = 0;
        this.#setStatus("connected");
        watchSilence();
      },
      { signal },
    );
    socket.addEventListener(
      "message",
      ({ data }: MessageEvent) => {
        watchSilence();
        const frame = this.#read(data);
        if (frame !== undefined) this.#messages.tellWhile(() => !attempt.ended, frame);
      },
      { signal },
    );
    // A close event follows and decides what comes next.
    socket.addEventListener("error", () => this.#setStatus("error"), { signal });
    socket.addEventListener("close", ({ code }) => this.#afterClose(attempt, code), { signal });
  }

  #silenceWatch(attempt: Scope): () => void {
    const { heartbeatInterval } = this.#options;
    let timer: ReturnType<typeof setTimeout> | undefined;
    attempt.add(() => clearTimeout(timer));
    return () => {
      if (heartbeatInterval === 0 || attempt.ended) return;
      clearTimeout(timer);
      timer = setTimeout(() => this.#fail(attempt), heartbeatInterval);
    };
  }

  #read(data: unknown): unknown {
    if (typeof data !== "string" || data.length > MAX_FRAME_CHARS) return this.#note("a frame that is too large");
    try {
      const frame: unknown = JSON.parse(data);
      // Each level takes two characters, so the many small frames needn't be looked through.
      if (data.length > 2 * MAX_FRAME_LEVELS && isDeeperThan(MAX_FRAME_LEVELS, frame))
        return this.#note("a frame that is nested too deeply");
      return isRecord(frame) && frame["type"] === "pong" ? undefined : frame;
    } catch {
      return this.#note("a frame that is no JSON");
    }
  }

  /** A peer that only sends rubbish must not fill the log. */
  #note(what: string): undefined {
    if (this.#notes++ < MAX_NOTES) console.debug(`[socket] dropped ${what}`);
  }

  #afterClose(attempt: Scope, code: number): void {
    this.#closes.tellWhile(() => !attempt.ended, code);
    if (attempt.ended) return;
    if (TERMINAL_CLOSE_CODES.has(code)) {
      console.warn(`[socket] closed for good: this client and the device speak different versions (${code})`);
      this.#closedForGood = true;
    }
    this.#retry(attempt, "disconnected");
  }

  #fail(attempt: Scope): void {
    if (!attempt.ended) this.#retry(attempt, "error");
  }

  #retry(attempt: Scope, status: SocketStatus): void {
    attempt.end();
    this.#setStatus(status);
    const { maxReconnectAttempts, reconnectBaseDelay, reconnectMaxDelay } = this.#options;
    if (this.#attempt !== attempt || this.#closedForGood || maxReconnectAttempts === 0) return;
    if (this.#failures >= maxReconnectAttempts) {
      this.#setStatus("error");
      this.#exhaustions.tellWhile(() => this.#attempt === attempt && !this.#closedForGood);
      return;
    }
    const delay = Math.min(reconnectBaseDelay * 2 ** this.#failures++, reconnectMaxDelay);
    const timer = setTimeout(() => void this.#open(), delay);
    this.#begin().add(() => clearTimeout(timer));
  }

  #setStatus(status: SocketStatus): void {
    if (this.#status === status) return;
    this.#status = status;
    this.#statuses.tellWhile(() => this.#status === status, status);
  }
}
