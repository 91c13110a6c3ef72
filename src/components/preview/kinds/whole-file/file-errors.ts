/** A limit of ours was met: the file is longer, or more work, than what can be shown. It may be whole. */
export class FileTooLargeError extends Error {
  override name = "FileTooLargeError";
}

/** Whoever has read the contents found them broken. Nothing else may be called damaged: people delete such files. */
export class DamagedFileError extends Error {
  override name = "DamagedFileError";
}

/** There is nothing in it that could be shown. */
export class EmptyFileError extends Error {
  override name = "EmptyFileError";
}

const KINDS = [FileTooLargeError, DamagedFileError];

/** Only plain data comes out of a worker. */
export type ToldFailure = { error: string; name?: string };
export const tellFailure = (error: unknown): ToldFailure =>
  error instanceof Error ? { error: error.message, name: error.name } : { error: String(error) };
export function failureFrom({ error, name }: ToldFailure): Error {
  const Kind = KINDS.find((kind) => new kind().name === name) ?? Error;
  return new Kind(error);
}
