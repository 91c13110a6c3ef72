import { setTimeout as after } from "node:timers/promises";
import type { Page } from "#platform/shell.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import type { Scope } from "#shared/scope.ts";
import { filledText, openRecord, optional, readJson, record, text } from "#shared/readers.ts";
import { theirAddress } from "#shared/unconfirmed.ts";
import type { PageRequest, SendAgain, WatchRequest } from "../device/watched-request.ts";
import {
  type CleanupRequest,
  cleanupRequestFromInput,
  cleanupResponseSucceeded,
  filmIn,
  isTerminal,
  RESERVATION_PATH,
  type Reserve,
} from "./cleanup-request.ts";
import { withTimeout } from "./endpoints.ts";

const SECOND = 1000;
const CLEANUP_MS = 15 * SECOND;
const REQUEST_MS = 3 * SECOND;
const RETRY_MS = 250;
/** How long an answer under way may keep everything else waiting when the application ends. */
const LAST_WORD_MS = SECOND;
const MOST_BYTES = 64 * 1024;
/** Pauses before what a device out of reach still holds is tried again; then the device has let go by itself. */
const LATER_MS = [5, 15, 30, 60, 120, 300].map((seconds) => seconds * SECOND);

/** What has to be asked of a device to take something back. */
export type CleanupOperation = Omit<PageRequest, "headers" | "body"> & {
  token: string;
  body: Record<string, string>;
  send: SendAgain;
};

const answer = record({
  data: openRecord({
    reservation_id: optional(filledText(4096)),
    session_id: optional(filledText(4096)),
    status: optional(text(256)),
  }),
});
const dataIn = (result: LocalHttpResult) =>
  result.ok && cleanupResponseSucceeded(result) ? readJson(result.body, answer)?.data : undefined;

type Kept<Request> = Request & { send: SendAgain };
type Session = { channel: string; token: string; reservationId?: string; send: SendAgain };
type Reservation = Omit<Kept<Reserve>, "kind">;
/** `closing` while the device is being told that nobody watches it. */
type Film = { closePath: string; send: SendAgain; closing?: Promise<void> };

/** What one page holds on devices: chats that are reserved for a channel, channels that are being set up, and films. */
class CleanupJournal {
  readonly reservations = new Map<string, Reservation>();
  /** Nobody knows whether these were granted. */
  readonly unresolved = new Map<string, Reservation>();
  readonly sessions = new Map<string, Session>();
  /** That are made anew for whoever watches them here. */
  readonly films = new Map<string, Film>();
  pending = 0;
  gone = false;
  /** Ends with the page, or when nothing is left to give back. */
  life: Scope | undefined;
  #cleaning: Promise<void> | undefined;

  get isEmpty(): boolean {
    const { reservations, unresolved, sessions, films } = this;
    return !this.pending && ![reservations, unresolved, sessions, films].some(({ size }) => size > 0);
  }

  /** Learns from the answer what the device holds now. */
  note(request: Kept<CleanupRequest>, result: LocalHttpResult): void {
    const succeeded = cleanupResponseSucceeded(result);
    const data = dataIn(result);
    if (request.kind === "reserve") this.#noteReservation(request, result, data?.reservation_id);
    else if (!succeeded) return;
    else if (request.kind === "release") this.reservations.delete(request.reservationId);
    else if (request.kind === "start") {
      if (data?.session_id) this.sessions.set(data.session_id, request);
    } else if (request.kind === "cancel") this.sessions.delete(request.sessionId);
    else this.#notePoll(request, data?.status);
  }

  /** The device is being told that nobody watches this film. The result takes its answer. */
  closes(name: string): (result: LocalHttpResult) => void {
    const film = this.films.get(name);
    if (!film) return () => {};
    const { promise, resolve } = Promise.withResolvers<void>();
    film.closing = promise;
    return (result) => {
      delete film.closing;
      if (isOver(result) && this.films.get(name) === film) this.films.delete(name);
      resolve();
    };
  }

  /** Gives everything back. What the device can't be told now stays for a later try. */
  clean(deadlineAt: number): Promise<void> {
    this.#cleaning ??= this.#clean(deadlineAt).finally(() => (this.#cleaning = undefined));
    return this.#cleaning;
  }

  #noteReservation(request: Reservation, result: LocalHttpResult, id: string | undefined): void {
    const key = JSON.stringify([request.channel, request.conversationId, request.holderToken]);
    if (id) {
      this.reservations.set(id, request);
      this.unresolved.delete(key);
    } else if (isTerminal(result)) this.unresolved.delete(key);
    else if (result.ok || result.requestMayHaveReachedServer) {
      const isKnown = [...this.reservations.values()].some(
        ({ channel, conversationId, holderToken }) => JSON.stringify([channel, conversationId, holderToken]) === key,
      );
      if (!isKnown) this.unresolved.set(key, request);
    }
  }

  #notePoll({ sessionId, token }: CleanupRequest & { kind: "poll" }, status: string | undefined): void {
    const session = this.sessions.get(sessionId);
    if (!session) return;
    const { reservationId = "" } = session;
    if (status === "success") {
      this.sessions.delete(sessionId);
      this.reservations.delete(reservationId);
      return;
    }
    session.token = token;
    const reservation = this.reservations.get(reservationId);
    if (reservation) reservation.token = token;
  }

  async #clean(deadlineAt: number): Promise<void> {
    const post = { method: "POST", path: RESERVATION_PATH };
    // The same holder gets the same reservation again, and with it its id.
    await each(this.unresolved, async (_, reserve) => {
      const { channel, conversationId, agentId, holderToken } = reserve;
      const body = { kind: channel, conversation_id: conversationId, agent_id: agentId, holder_token: holderToken };
      const result = await mainCleanupRequestResult({ ...reserve, ...post, body }, deadlineAt);
      this.#noteReservation(reserve, result, dataIn(result)?.reservation_id);
    });
    await each(this.sessions, async (id, session) => {
      const path = `/api/v1/channel/${encodeURIComponent(session.channel)}/onboarding/cancel`;
      const result = await mainCleanupRequestResult(
        { ...session, ...post, path, body: { session_id: id } },
        deadlineAt,
      );
      if (isOver(result)) this.sessions.delete(id);
    });
    await each(this.reservations, async (id, reservation) => {
      const { channel, conversationId } = reservation;
      const body = { kind: channel, conversation_id: conversationId, reservation_id: id };
      const released = { ...reservation, ...post, method: "DELETE", body };
      if (isOver(await mainCleanupRequestResult(released, deadlineAt))) this.reservations.delete(id);
    });
    await each(this.films, async (name, film) => {
      // The page may have said so with its last word. Whoever waits for that keeps nothing else from being given back.
      await film.closing;
      if (this.films.get(name) !== film) return;
      const { closePath, send } = film;
      const told = this.closes(name);
      // Its token stands in the path.
      told(await mainCleanupRequestResult({ ...post, path: closePath, send, token: "", body: {} }, deadlineAt));
    });
  }
}

const TOO_LATE: LocalHttpResult = {
  ok: false,
  error: "no time is left",
  errorCode: "timeout",
  errorStage: "connect",
  requestMayHaveReachedServer: false,
  elapsedMs: 0,
};

const isOver = (result: LocalHttpResult) => cleanupResponseSucceeded(result) || isTerminal(result);
const each = <K, V>(map: Map<K, V>, work: (key: K, value: V) => Promise<void>) =>
  Promise.all([...map].map(([key, value]) => work(key, value)));

/** At most two sends. One that was answered, or that can't be, is the last. */
export async function mainCleanupRequestResult(
  { send, method, path, token, body }: CleanupOperation,
  deadlineAt = Date.now() + CLEANUP_MS,
): Promise<LocalHttpResult> {
  const headers = { authorization: token, "content-type": "application/json" };
  const once = async () => {
    const timeoutMs = Math.min(REQUEST_MS, deadlineAt - Date.now());
    if (timeoutMs <= 0) return TOO_LATE;
    return send({
      method,
      path: theirAddress(path),
      headers,
      body: JSON.stringify(body),
      timeoutMs,
      maxBytes: MOST_BYTES,
    });
  };
  const first = await once();
  const isAnswered = first.ok || first.errorStage === "response_body";
  if (isAnswered || Date.now() + RETRY_MS >= deadlineAt) return first;
  await after(RETRY_MS);
  return once();
}

/** Watches what pages leave on devices, and takes it back when they have gone without doing so. */
export class CleanupJournals {
  readonly #journals = new Map<Page, CleanupJournal>();
  readonly #onDropped: (page: Page) => void;

  constructor(onDropped: (page: Page) => void) {
    this.#onDropped = onDropped;
  }

  has(page: Page): boolean {
    return this.#journals.has(page);
  }

  /**
   * A device makes a film anew for the page, until it hears that nobody watches any more. The result comes once it has heard
   * of the end of whoever watched before, as after a reload: said later, that would end the film of this page.
   */
  async watches(page: Page, path: string, send: SendAgain): Promise<void> {
    const film = filmIn(path);
    if (!film || page.life.ended) return;
    const { name, closePath } = film;
    const closing = [...this.#journals.values()].flatMap(({ films }) => films.get(name)?.closing ?? []);
    this.#journalFor(page).films.set(name, { closePath, send });
    await Promise.all(closing);
    for (const [other, journal] of this.#journals)
      if (journal.gone && journal.films.delete(name)) this.#dropIfEmpty(other, journal);
  }

  readonly beginRendererCleanupRequest: WatchRequest = (page, input, send) => {
    const film = filmIn(input.path);
    if (film?.ends) {
      const journal = this.#journals.get(page);
      const told = journal?.closes(film.name);
      return (result) => {
        told?.(result);
        if (journal) this.#dropIfEmpty(page, journal);
      };
    }
    const read = cleanupRequestFromInput(input);
    if (!read) return () => {};
    const request = { ...read, send };
    const journal = this.#journalFor(page);
    journal.pending += 1;
    let isOver = false;
    return (result) => {
      if (isOver) return;
      isOver = true;
      journal.pending -= 1;
      journal.note(request, result);
      if (journal.gone) void this.#cleanUp(page, journal);
      else this.#dropIfEmpty(page, journal);
    };
  };

  /** Holds the end of the application until everything is given back, but no longer than this. */
  async end(withinMs: number): Promise<void> {
    const begun = Date.now();
    const deadlineAt = begun + withinMs;
    const cleaned = [...this.#journals.values()].map(async (journal) => {
      for (const waitUntil of [begun + LAST_WORD_MS, deadlineAt]) {
        while (journal.pending && Date.now() < waitUntil) await after(25);
        // What is answered later may bring more to give back.
        const isLast = !journal.pending;
        await journal.clean(deadlineAt);
        if (isLast) return;
      }
    });
    await withTimeout(Promise.all(cleaned), withinMs, "cleaning up").catch(() => {});
  }

  #journalFor(page: Page): CleanupJournal {
    const known = this.#journals.get(page);
    if (known) return known;
    const journal = new CleanupJournal();
    this.#journals.set(page, journal);
    journal.life = page.life.child();
    journal.life.add(() => {
      if (this.#journals.get(page) !== journal) return;
      journal.gone = true;
      // Somebody else still watches it.
      for (const other of this.#journals.values())
        if (other !== journal) for (const film of other.films.keys()) journal.films.delete(film);
      void this.#cleanUp(page, journal);
    });
    return journal;
  }

  async #cleanUp(page: Page, journal: CleanupJournal): Promise<void> {
    for (const pause of [0, ...LATER_MS]) {
      if (pause) await after(pause, undefined, { ref: false });
      // The answer of a request under way begins this anew.
      if (journal.pending) return;
      await journal.clean(Date.now() + CLEANUP_MS);
      this.#dropIfEmpty(page, journal);
      if (this.#journals.get(page) !== journal) return;
    }
    this.#drop(page);
  }

  #dropIfEmpty(page: Page, journal: CleanupJournal): void {
    if (journal.isEmpty && this.#journals.get(page) === journal) this.#drop(page);
  }

  #drop(page: Page): void {
    const journal = this.#journals.get(page);
    this.#journals.delete(page);
    journal?.life?.end();
    this.#onDropped(page);
  }
}
