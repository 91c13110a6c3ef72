import type { CommandAnswer } from "#shared/pc-node.ts";

/** Why a command wasn't carried out: a short word for programs, and a fixed text that tells nothing of this computer. */
export class Refusal extends Error {
  override readonly name = "Refusal";
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.code = code;
  }
}

export const refusal = (code: string, error: string): CommandAnswer => ({ success: false, code, error });

/** Anything else than a refusal could name files, addresses or programs, so a general word stands for it. */
export const refusalOf = (error: unknown, otherwise: Refusal): CommandAnswer => {
  const known = error instanceof Refusal ? error : otherwise;
  return refusal(known.code, known.message);
};
