import { randomBytes } from "node:crypto";
import type { DeviceRight, ObsidianLinkResult, ObsidianTrouble, PublicWay } from "#shared/bridge/obsidian-calls.ts";
import { canonicalSn } from "#shared/device-serial.ts";
import { count, dictionary, filledText, flag, optional, type ReadBy, record } from "#shared/readers.ts";
import type { JsonStateFile } from "#platform/state-file.ts";
import { DeviceFolder, DeviceRefusal, type FolderPassword, type Sending } from "./device-folder.ts";
import { handOver, type VaultPayload } from "./hand-over.ts";
import { publicFolder } from "./public-folder.ts";

const kept = record({
  /** Stands in the names of all passwords that this computer has made there, and of no others. */
  mark: filledText(64),
  /** The password that the vault has taken. */
  credentialId: optional(count),
  /** The folder was off before, and is on only for what is being tried. */
  isOnForUs: optional(flag),
  /** The folder couldn't be reached from anywhere before, and can for the vault's sake. */
  isPublicForUs: optional(flag),
});
export const keptLinks = dictionary(kept, 1000);
type Kept = ReadBy<typeof kept>;

type Options = {
  file: JsonStateFile<Record<string, Kept>>;
  computerName: string;
  account: () => string | undefined;
  send: Sending;
  /** The address of the device's folder in the user's own network, once the device itself has answered there. */
  provenFolder: (sn: string, ips: readonly string[], signal: AbortSignal) => Promise<string | undefined>;
  /** Below this name every device has its public address. */
  publicDomain?: string | undefined;
  /** Whether a folder answers at its public address. */
  isPublicReady: (address: string, signal: AbortSignal, folder: DeviceFolder) => Promise<boolean>;
  open: (address: string) => Promise<boolean>;
  patienceMs?: number;
};
type Endpoints = VaultPayload["endpoints"];
type Wanted = { agents: ReadonlySet<string>; way: PublicWay | undefined };
type Ways = { folder: DeviceFolder; way: PublicWay | undefined };
type Running = { agents: Set<string>; end: Promise<ObsidianLinkResult>; abort: AbortController };

class Trouble extends Error {
  readonly code: ObsidianTrouble;

  constructor(code: ObsidianTrouble) {
    super(code);
    this.code = code;
  }
}

const CLEANING_MS = 20_000;

/**
 * Connects the vaults of this computer with devices. Each time the vault gets a new password, and only when it has taken
 * that, the older ones of this computer go. So whatever is cut off, the next time leaves one, and a vault that works
 * goes on working until then.
 */
export class ObsidianLinks {
  readonly #options: Options;
  readonly #running = new Map<string, Running>();

  constructor(options: Options) {
    this.#options = options;
  }

  state(sn: string) {
    const scope = this.#scope(sn);
    const credentialId = scope === undefined ? undefined : this.#options.file.read()?.[scope]?.credentialId;
    const isConnecting = scope !== undefined && this.#running.has(scope);
    return { isConnecting, ...(credentialId !== undefined && { credentialId }) };
  }

  async isPublicReady(right: DeviceRight, given: string): Promise<boolean> {
    const { publicDomain, isPublicReady } = this.#options;
    const address = publicFolder(given, publicDomain);
    const signal = AbortSignal.timeout(CLEANING_MS);
    return address !== undefined && isPublicReady(address, signal, this.#folder(right)).catch(() => false);
  }

  connect(right: DeviceRight, agents: readonly string[], way?: PublicWay): Promise<ObsidianLinkResult> {
    const scope = this.#scope(right.deviceSn);
    if (scope === undefined) return Promise.resolve({ ok: false, error: "device" });
    const running = this.#running.get(scope);
    if (running && !running.abort.signal.aborted) {
      for (const agent of agents) running.agents.add(agent);
      return running.end;
    }
    const abort = new AbortController();
    const wanted = new Set(agents);
    const work = async (): Promise<ObsidianLinkResult> => {
      // What has been cancelled still takes its password back.
      await running?.end;
      try {
        return { ok: true, ...(await this.#link(scope, right, { agents: wanted, way }, abort.signal)) };
      } catch (error) {
        return { ok: false, error: abort.signal.aborted ? "cancelled" : codeOf(error) };
      } finally {
        if (this.#running.get(scope)?.abort === abort) this.#running.delete(scope);
      }
    };
    const end = work();
    this.#running.set(scope, { agents: wanted, end, abort });
    return end;
  }

  /** Also what is being connected. Fails when one of the passwords may still open the folder. */
  async disconnect(right: DeviceRight): Promise<boolean> {
    const scope = this.#scope(right.deviceSn);
    if (scope === undefined) return false;
    const running = this.#running.get(scope);
    running?.abort.abort();
    await running?.end;
    const known = this.#options.file.read()?.[scope];
    if (!known) return true;
    const folder = this.#folder(right);
    const signal = AbortSignal.timeout(CLEANING_MS);
    await this.#revoke(folder, await own(folder, known.mark, signal), signal);
    const { isPublicForUs } = known;
    this.#keep(scope, { mark: known.mark, ...(isPublicForUs && { isPublicForUs }) });
    // Programs elsewhere may have come to use it, too.
    if (isPublicForUs && !(await folder.passwords(signal)).length) await this.#closePublic(scope, folder);
    return true;
  }

  /** Somebody else is signed in, or nobody. */
  cancelAll(): void {
    for (const { abort } of this.#running.values()) abort.abort();
  }

  async end(): Promise<void> {
    this.cancelAll();
    await Promise.all([...this.#running.values()].map(({ end }) => end));
  }

  async #link(scope: string, right: DeviceRight, { agents, way }: Wanted, signal: AbortSignal) {
    const folder = this.#folder(right);
    let known: Kept = this.#options.file.read()?.[scope] ?? { mark: randomBytes(6).toString("hex") };
    if (!(await folder.isOn(signal))) known = { ...known, isOnForUs: true };
    // Without it nobody could tell later what is ours.
    this.#keep(scope, known);
    let isTaken = false;
    let made: number | undefined;
    try {
      if (known.isOnForUs) await folder.switch(true, signal);
      const endpoints = await this.#endpoints(scope, right, { folder, way }, signal);
      const password = randomBytes(24).toString("base64url");
      const label = `Obsidian: ${this.#options.computerName.slice(0, 80)} ${known.mark}`;
      const credentialId = await folder.addPassword(label, password, signal);
      made = credentialId;
      await this.#handOver(endpoints, password, signal);
      isTaken = true;
      const { isPublicForUs } = this.#known(scope);
      this.#keep(scope, { mark: known.mark, credentialId, ...(isPublicForUs && { isPublicForUs }) });
      await this.#tidy(folder, known.mark, ({ id }) => id === credentialId);
      if (isPublicForUs && !endpoints.public) await this.#closePublic(scope, folder);
    } catch (error) {
      if (!isTaken) await this.#takeBack(scope, folder, known, made);
      throw error;
    }
    return this.#letRead(folder, agents, signal);
  }

  /** The ways to the folder: at home only where the device itself has answered, and from anywhere if it can be opened. */
  async #endpoints(scope: string, right: DeviceRight, { folder, way }: Ways, signal: AbortSignal): Promise<Endpoints> {
    const ips = await folder.addresses(signal);
    const lan = await this.#options.provenFolder(right.deviceSn, ips, signal);
    const open = way && (await this.#openPublic(scope, folder, way, signal));
    if (lan !== undefined) return { lan, ...(open && { public: open }) };
    if (!open || !(await this.#options.isPublicReady(open, signal, folder))) throw new Trouble("unreachable");
    return { public: open };
  }

  /** Without it the vault still works at home, so it never fails. */
  async #openPublic(scope: string, folder: DeviceFolder, way: PublicWay, signal: AbortSignal) {
    const address = publicFolder(way.address, this.#options.publicDomain);
    if (address === undefined) return undefined;
    try {
      if (await folder.isPublic(signal)) return address;
      this.#keep(scope, { ...this.#known(scope), isPublicForUs: true });
      return (await folder.openPublic(way, signal)) ? address : undefined;
    } catch {
      signal.throwIfAborted();
      return undefined;
    }
  }

  /** What can't be closed now is closed the next time. */
  async #closePublic(scope: string, folder: DeviceFolder): Promise<void> {
    try {
      await folder.closePublic(AbortSignal.timeout(CLEANING_MS));
      const { isPublicForUs: _, ...others } = this.#known(scope);
      this.#keep(scope, others);
    } catch {}
  }

  async #handOver(endpoints: Endpoints, password: string, signal: AbortSignal): Promise<void> {
    const { open, patienceMs } = this.#options;
    const payload: VaultPayload = {
      protocolVersion: 2,
      address: endpoints.lan ?? endpoints.public ?? "",
      endpoints,
      username: "sync",
      password,
      autoRunEveryMilliseconds: 300_000,
      syncOnSaveAfterMilliseconds: 1000,
    };
    const end = await handOver({ payload, open, signal, ...(patienceMs && { patienceMs }) });
    if (end !== "taken") throw new Trouble(end);
  }

  /** An older one that the vault has used stays: the application may have ended right after the vault took it. */
  async #takeBack(scope: string, folder: DeviceFolder, known: Kept, made: number | undefined): Promise<void> {
    const isInUse = ({ id, last_used_at: used }: FolderPassword) => id === known.credentialId || used > 0;
    const left = await this.#tidy(folder, known.mark, (password) => password.id !== made && isInUse(password));
    if (this.#known(scope).isPublicForUs && left === 0) await this.#closePublic(scope, folder);
    if (!known.isOnForUs) return;
    try {
      await folder.switch(false, AbortSignal.timeout(CLEANING_MS));
      const { isOnForUs: _, ...others } = this.#known(scope);
      this.#keep(scope, others);
    } catch {}
  }

  /** What stays behind goes the next time. Answers how many of ours are in use, if the device says it. */
  async #tidy(folder: DeviceFolder, mark: string, stays: (password: FolderPassword) => boolean) {
    const signal = AbortSignal.timeout(CLEANING_MS);
    try {
      const all = await own(folder, mark, signal);
      const old = all.filter((password) => !stays(password));
      await this.#revoke(folder, old, signal);
      return all.length - old.length;
    } catch {
      return undefined;
    }
  }

  async #revoke(folder: DeviceFolder, passwords: readonly FolderPassword[], signal: AbortSignal): Promise<void> {
    const revoke = (id: number) => folder.revoke(id, signal);
    for (const { id } of passwords) await revoke(id).catch(() => revoke(id));
  }

  async #letRead(folder: DeviceFolder, agents: ReadonlySet<string>, signal: AbortSignal) {
    const told = { hasAgentFailed: false, needsRestart: false };
    // Others may join until the last one has been let in.
    for (const agent of agents) {
      try {
        if (await folder.letRead(agent, signal)) told.needsRestart = true;
      } catch {
        told.hasAgentFailed = true;
      }
    }
    return told;
  }

  #folder({ deviceSn, bearer }: DeviceRight): DeviceFolder {
    return new DeviceFolder({ sn: deviceSn, bearer, send: this.#options.send });
  }

  #scope(sn: string): string | undefined {
    const [account, device] = [this.#options.account(), canonicalSn(sn)];
    return account === undefined || !device ? undefined : `${account} ${device}`;
  }

  /** What is written down now; it changes while the vault is being connected. */
  #known(scope: string): Kept {
    const known = this.#options.file.read()?.[scope];
    if (!known) throw new Error("nothing is known of this device");
    return known;
  }

  #keep(scope: string, link: Kept): void {
    this.#options.file.write({ ...this.#options.file.read(), [scope]: link });
  }
}

const own = async (folder: DeviceFolder, mark: string, signal: AbortSignal): Promise<FolderPassword[]> =>
  (await folder.passwords(signal)).filter(({ label }) => label.startsWith("Obsidian: ") && label.endsWith(` ${mark}`));

function codeOf(error: unknown): ObsidianTrouble {
  if (error instanceof Trouble) return error.code;
  return error instanceof DeviceRefusal && error.isLimit ? "limit" : "device";
}
