import { randomUUID } from "node:crypto";
import type { PublicWay } from "#shared/bridge/obsidian-calls.ts";
import type { LocalHttpResult } from "#shared/local-http.ts";
import { isBareRefusal } from "#shared/bare-refusal.ts";
import {
  count,
  flag,
  isRecord,
  list,
  numeric,
  openRecord,
  optional,
  or,
  plainRecord,
  type ReadBy,
  type Reader,
  readJson,
  text,
} from "#shared/readers.ts";
import type { RoutedDeviceRequest } from "../device/device-request.ts";

export type Sending = (request: RoutedDeviceRequest, signal: AbortSignal) => Promise<LocalHttpResult>;

const DAV = "/api/v1/dav";
const TIMEOUT_MS = 15_000;
const DONE = 200;
const NO_MORE_PASSWORDS = 76_002;
const GONE = 76_003;

const password = openRecord({ id: count, label: or(text(200), ""), last_used_at: or(count, 0) });
export type FolderPassword = ReadBy<typeof password>;
/** Alone, or within a record. */
const passwords: Reader<FolderPassword[]> = (answer) =>
  list(password)(isRecord(answer) ? (answer["credentials"] ?? answer["items"] ?? []) : (answer ?? []));
const level = openRecord({ level: optional(text(32)), persisted_but_running_instance_unchanged: optional(flag) });
const publicState = openRecord({ enabled: flag, running: optional(flag) });
/** For a change: it needs no more than a yes. */
const yes: Reader<true> = () => true;
const NO_GRANT = { token: "", slug: "", base_url: "" };

/** The device has answered, and said no. */
export class DeviceRefusal extends Error {
  readonly status: number;
  readonly code: number;

  constructor(status: number, code: number) {
    super(`HTTP ${status}`);
    [this.status, this.code] = [status, code];
  }

  get isLimit(): boolean {
    return this.code === NO_MORE_PASSWORDS;
  }
}

/** The device's network folder, its passwords, and who may read along. */
export class DeviceFolder {
  readonly #given: { sn: string; bearer: string; send: Sending };

  constructor(given: { sn: string; bearer: string; send: Sending }) {
    this.#given = given;
  }

  isOn = async (signal: AbortSignal): Promise<boolean> =>
    (await this.#ask("GET", `${DAV}/state`, openRecord({ enabled: flag }), signal)).enabled;

  async switch(enabled: boolean, signal: AbortSignal): Promise<void> {
    await this.#ask("PUT", `${DAV}/state`, yes, signal, { enabled });
  }

  /** Whether the folder can be reached from anywhere. */
  async isPublic(signal: AbortSignal): Promise<boolean> {
    const { enabled, running } = await this.#ask("GET", `${DAV}/tunnel`, publicState, signal);
    return enabled && running !== false;
  }

  async openPublic({ region, grant }: PublicWay, signal: AbortSignal): Promise<boolean> {
    const body = { ...NO_GRANT, ...grant, enabled: true, region, reuse_current_grant: !grant };
    const { enabled, running } = await this.#ask("PUT", `${DAV}/tunnel`, publicState, signal, body);
    return enabled && running !== false;
  }

  async closePublic(signal: AbortSignal): Promise<void> {
    const body = { ...NO_GRANT, enabled: false, region: "", reuse_current_grant: false };
    await this.#ask("PUT", `${DAV}/tunnel`, yes, signal, body);
  }

  async passwords(signal: AbortSignal): Promise<FolderPassword[]> {
    return this.#ask("GET", `${DAV}/credentials`, passwords, signal);
  }

  async addPassword(label: string, secret: string, signal: AbortSignal): Promise<number> {
    const body = { label, password: secret, purpose: "obsidian" };
    return (await this.#ask("POST", `${DAV}/credentials`, openRecord({ id: count }), signal, body)).id;
  }

  async revoke(id: number, signal: AbortSignal): Promise<void> {
    try {
      await this.#ask("DELETE", `${DAV}/credentials/${id}`, yes, signal);
    } catch (error) {
      if (!(error instanceof DeviceRefusal) || (error.status !== 404 && error.code !== GONE)) throw error;
    }
  }

  /** Lets an agent read along. One that may write already keeps that. Answers whether it must be started anew. */
  async letRead(agent: string, signal: AbortSignal): Promise<boolean> {
    const path = `/api/v1/agent/agents/${encodeURIComponent(agent)}/data-access`;
    const now = await this.#ask("GET", `${path}?source=obsidian`, level, signal);
    if (now.level === "read" || now.level === "write") return false;
    const given = await this.#ask("PUT", path, level, signal, { source: "obsidian", level: "read" });
    return given.persisted_but_running_instance_unchanged === true;
  }

  /** Where the device says that it is at home. */
  async addresses(signal: AbortSignal): Promise<string[]> {
    const told = openRecord({ ip_address1: optional(text(64)), ip_address2: optional(text(64)) });
    const { ip_address1, ip_address2 } = await this.#ask("GET", "/api/v1/system/device", told, signal);
    return [ip_address1, ip_address2].flatMap((ip) => ip ?? []);
  }

  async #ask<T>(method: string, path: string, reads: Reader<T>, signal: AbortSignal, body?: unknown): Promise<T> {
    signal.throwIfAborted();
    const { sn, bearer, send } = this.#given;
    const headers = {
      authorization: `Bearer ${bearer}`,
      ...(body !== undefined && { "content-type": "application/json" }),
      ...(method === "POST" && { "idempotency-key": randomUUID() }),
    };
    const request = {
      sn,
      requestId: randomUUID(),
      path,
      method,
      headers,
      timeoutMs: TIMEOUT_MS,
      maxBytes: 1024 * 1024,
    };
    const answer = await send({ ...request, ...(body !== undefined && { body: JSON.stringify(body) }) }, signal);
    signal.throwIfAborted();
    if (!answer.ok) throw new Error(answer.error);
    const said = readJson(answer.body || "{}", plainRecord);
    // It may refuse with a status of success, too.
    const code = numeric(said?.["code"]);
    const isRefused = answer.status >= 300 || (code !== undefined && code !== DONE) || isBareRefusal(said);
    if (isRefused) throw new DeviceRefusal(answer.status, code ?? 0);
    const data = said && reads(said["data"]);
    if (data === undefined) throw new Error("the device answered something else");
    return data;
  }
}
