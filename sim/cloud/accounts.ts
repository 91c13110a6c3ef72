import { createHash, randomBytes, randomUUID, scryptSync, timingSafeEqual } from "node:crypto";
import { Refusal } from "./envelopes.ts";
import type { Account, CloudState } from "./state.ts";

/** An account as a test or the start-up describes it. */
export type AccountSeed = { identifier: string; password?: string } & Partial<Omit<Account, "password">>;

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;
const PHONE = /^\+?\d{6,15}$/;

/** "email" or "phone" with the one spelling of the value. */
export function readIdentifier(text: string): { email: string } | { phone: string } {
  const trimmed = text.trim().toLowerCase();
  if (EMAIL.test(trimmed)) return { email: trimmed };
  const digits = trimmed.replace(/[\s()-]/g, "").replace(/^(\+|00)?86(?=1\d{10}$)/, "");
  if (PHONE.test(digits)) return { phone: digits };
  throw new Refusal("bad_request", "INVALID_IDENTIFIER");
}

export class Accounts {
  readonly #state: CloudState;

  constructor(state: CloudState) {
    this.#state = state;
  }

  byId(id: string): Account | undefined {
    return this.#state.accounts.find((account) => account.id === id);
  }

  find(identifier: string): Account | undefined {
    const wanted = readIdentifier(identifier);
    const { accounts } = this.#state;
    const [value] = Object.values(wanted);
    return (
      accounts.find((account) =>
        "email" in wanted ? account.email === wanted.email : account.phone === wanted.phone,
      ) ?? accounts.find(({ announced }) => announced?.identifier === value)
    );
  }

  linkedTo(provider: "google" | "wechat", identity: string): Account | undefined {
    return this.#state.accounts.find((account) => account[provider] === identity);
  }

  create({ identifier, password, ...more }: AccountSeed): Account {
    const known = readIdentifier(identifier);
    const name = "email" in known ? (known.email.split("@")[0] ?? "") : known.phone;
    const account: Account = { id: `usr_${randomUUID()}`, username: name, name, ...known, ...more };
    if (password !== undefined) setPassword(account, password);
    this.#state.accounts.push(account);
    return account;
  }

  /**
   * The account as its start-up announces it. An earlier run may have removed it, or changed how its owner signs in; then
   * both ways hold.
   */
  seed(seed: AccountSeed): Account {
    const [identifier = ""] = Object.values(readIdentifier(seed.identifier));
    const known =
      this.find(seed.identifier) ?? this.#state.accounts.find(({ announcedAs }) => announcedAs === identifier);
    if (!known) {
      const { password, ...more } = seed;
      const account = this.create({ ...more, announcedAs: identifier });
      if (password !== undefined) account.password = announcedPassword(password);
      return account;
    }
    delete known.announced;
    const hasOther = seed.password !== undefined && !isPassword(known, seed.password);
    if (hasOther || (known.email !== identifier && known.phone !== identifier)) {
      known.announced = { identifier, ...(hasOther && { password: announcedPassword(seed.password ?? "") }) };
    }
    return known;
  }

  remove(account: Account): void {
    this.#state.accounts = this.#state.accounts.filter(({ id }) => id !== account.id);
    this.#state.bindings = this.#state.bindings.filter(({ owner }) => owner !== account.id);
  }
}

export function requireGoodPassword(password: string): void {
  if (password.length < 8 || !/\p{L}/u.test(password) || !/\d/.test(password)) {
    throw new Refusal("bad_request", "PASSWORD_POLICY_VIOLATION");
  }
}

export function changePassword(account: Account, password: string): void {
  requireGoodPassword(password);
  if (isPassword(account, password)) throw new Refusal("bad_request", "SAME_AS_OLD_PASSWORD");
  setPassword(account, password);
}

function setPassword(account: Account, password: string): void {
  delete account.announced?.password;
  account.password = stored(password);
}

function stored(password: string): string {
  const salt = randomBytes(16);
  return `${salt.toString("hex")}:${hashOf(password, salt).toString("hex")}`;
}

/** Every home of a process announces the same few passwords, and a hash is slow on purpose. */
const announced = new Map<string, string>();
function announcedPassword(password: string): string {
  const known = announced.get(password) ?? stored(password);
  announced.set(password, known);
  return known;
}

export const isPassword = ({ password: own, announced }: Account, password: string): boolean =>
  [own, announced?.password].some((known) => known !== undefined && isStored(known, password));

function isStored(known: string, password: string): boolean {
  const [salt, hash] = known.split(":").map((part) => Buffer.from(part, "hex"));
  return salt !== undefined && hash?.length === 32 && timingSafeEqual(hash, hashOf(password, salt));
}

const hashOf = (password: string, salt: Buffer) => scryptSync(password, salt, 32, { N: 4096 });

const codeHash = (code: string) => createHash("sha256").update(code.toUpperCase()).digest("hex");

/** Ten codes that stand in for the authenticator, once each. They take the place of all before them. */
export function newBackupCodes(account: Account): string[] {
  const codes = Array.from({ length: 10 }, () => randomBytes(5).toString("hex").toUpperCase());
  account.backupCodes = codes.map(codeHash);
  return codes;
}

export function takeBackupCode(account: Account, code: string): boolean {
  const left = account.backupCodes?.filter((hash) => hash !== codeHash(code)) ?? [];
  const isOne = left.length < (account.backupCodes?.length ?? 0);
  if (isOne) account.backupCodes = left;
  return isOne;
}

/** "de••@example.com", "138••••0000" */
export function masked(contact: string): string {
  const at = contact.indexOf("@");
  if (at >= 0) return `${contact.slice(0, Math.min(2, at))}••${contact.slice(at)}`;
  return `${contact.slice(0, 3)}••••${contact.slice(-4)}`;
}
