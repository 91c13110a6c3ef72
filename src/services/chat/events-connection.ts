import { CHAT_CONTRACT_VERSION, CHAT_UI_CONTRACT_VERSION_QUERY } from "#shared/chat-protocol.ts";
import { session } from "#src/utils/session/index.ts";
import type { EventsClient } from "./events-client.ts";
import { isSessionDeadError } from "../local-server/index.ts";

const FIRST_BACKOFF_MS = 5000;
const LONGEST_BACKOFF_MS = 60_000;

/** The account's socket stands beside the chat's, on the same way to the device. */
export function buildEventsUrl(wsUrl: string, token?: string): string {
  const url = new URL(wsUrl);
  const path = url.pathname.replace(/\/ws\/chat$/, "/ws/events");
  url.pathname = path.endsWith("/ws/events") ? path : "/ws/events";
  url.searchParams.set("v", "1");
  url.searchParams.set(CHAT_UI_CONTRACT_VERSION_QUERY, String(CHAT_CONTRACT_VERSION));
  if (token) url.searchParams.set("token", token);
  else url.searchParams.delete("token");
  url.searchParams.delete("agent_id");
  url.searchParams.delete("session_id");
  return url.href;
}

type Way = {
  /** Where the account's events are, with a token that holds. */
  address: () => Promise<string>;
  /** Whether the page may connect by itself now. */
  mayConnect: () => boolean;
};

/** Keeps the account's socket open for as long as the page works with a device. */
export class EventsConnection {
  readonly #client: EventsClient;
  readonly #way: Way;
  #backoff: ReturnType<typeof setTimeout> | undefined;
  #backoffs = 0;

  constructor(client: EventsClient, way: Way) {
    this.#client = client;
    this.#way = way;
    client.onReconnectExhausted(() => this.#comeBackLater());
    client.onStatusChange((status) => {
      if (status === "connected") this.#backoffs = 0;
    });
  }

  /** A socket that looks open but is dead gives way to a new one. */
  connect(): void {
    clearTimeout(this.#backoff);
    this.#backoff = undefined;
    if (!this.#way.mayConnect()) return;
    let isTold = false;
    void this.#client.connect(async () => {
      try {
        return await this.#way.address();
      } catch (error) {
        if (isSessionDeadError(error)) this.#giveUp(error);
        else if (!isTold) console.warn("[events-connection] connect failed", error);
        isTold = true;
        throw error;
      }
    });
  }

  disconnect(): void {
    clearTimeout(this.#backoff);
    this.#backoff = undefined;
    this.#backoffs = 0;
    this.#client.disconnect();
  }

  /** Only the user can go on, by signing in again. */
  #giveUp(error: unknown): void {
    this.disconnect();
    session.reportExpired(`events connect failed: ${error instanceof Error ? error.message : String(error)}`);
  }

  #comeBackLater(): void {
    if (this.#backoff !== undefined || !this.#way.mayConnect()) return;
    const delay = Math.min(FIRST_BACKOFF_MS * 2 ** this.#backoffs++, LONGEST_BACKOFF_MS);
    this.#backoff = setTimeout(() => this.connect(), delay);
  }
}
