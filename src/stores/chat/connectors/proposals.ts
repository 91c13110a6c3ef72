import { dictionary, filledText } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";

const KEY = STORAGE_KEYS.connectorProposalsDone;
const MOST = 64;
const stored = dictionary(filledText(512), MOST);

const all = () => stored(readOwnedRecord(KEY)) ?? {};

/** The connection that the user has made from an agent's proposal, so that nobody makes it twice. */
export function connectionOfProposal(cardKey: string): string | undefined {
  const known = all();
  return Object.hasOwn(known, cardKey) ? known[cardKey] : undefined;
}

export function rememberProposal(cardKey: string, connectionId: string): void {
  const { [cardKey]: _before, ...others } = all();
  const newest = Object.entries(others).slice(1 - MOST);
  writeOwnedRecord(KEY, Object.fromEntries([...newest, [cardKey, connectionId]]));
}
