import type { Log } from "#platform/shell.ts";
import type { Host } from "../host.ts";
import type { CommandLedger } from "./command-ledger.ts";
import type { Owner } from "./partition.ts";
import type { ComputerQuestions } from "./questions.ts";

/** What all that agents do here builds on. */
export type ComputerControl = {
  host: Host;
  /** The system by whose rules scripts and programs are steered. A simulated home may name another one. */
  system: string;
  ledger: CommandLedger;
  questions: ComputerQuestions;
  /** Fails unless these rights are those of the account that is signed in. */
  owner: (partition: string) => Owner;
  /** Fails also when that account has this computer disconnected. */
  ownerOf: (partition: string) => Owner;
  log: Log;
};
