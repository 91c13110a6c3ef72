import { list, openRecord, or, type ReadBy, text } from "#shared/readers.ts";

const source = openRecord({ kind: or(text(64), ""), state: or(text(64), "") });
const provider = openRecord({ provider: text(128), sources: or(list(source, 50), []) });
/** Services that an agent can reach, and by which of its ways. */
export const authProviders = openRecord({ providers: or(list(provider, 200), []) });

/** Of which the agent can read the user's data now. */
export const providersWithActiveDataAccess = ({ providers }: ReadBy<typeof authProviders>): ReadonlySet<string> =>
  new Set(
    providers
      .filter(({ sources }) => sources.some(({ kind, state }) => kind !== "connector" && state === "active"))
      .map(({ provider: name }) => name.trim().toLowerCase()),
  );
