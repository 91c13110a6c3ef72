import { isRecord, type Reader } from "#shared/readers.ts";

/** Some devices wrap what they answer about hardware once more, and some gateways what they say themselves. */
export const unwrapped =
  <T>(reader: Reader<T>): Reader<T> =>
  (answer) =>
    reader(isRecord(answer) && "data" in answer ? answer["data"] : answer);
