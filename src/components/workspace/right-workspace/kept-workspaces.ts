import { snMatches } from "#shared/device-serial.ts";
import { filledText, list, record } from "#shared/readers.ts";
import { readOwnedRecord, writeOwnedRecord } from "#src/utils/session/index.ts";
import { STORAGE_KEYS } from "#src/utils/storage/index.ts";
import { hasRightWorkspace } from "./forget-workspaces.ts";
import { diedOverDocument } from "./trial.ts";
import { type RightWorkspaceState, storedWorkspace } from "./workspace-state.ts";

/** What stands beside each chat, by chat. */
export type Workspaces = ReadonlyMap<string, RightWorkspaceState>;

const MAX_CHATS = 50;
const stored = record({
  deviceSn: filledText(256),
  chats: list(record({ chat: filledText(1024), workspace: storedWorkspace }), MAX_CHATS),
});

/** What was open with this device when the page ended. */
export function readWorkspaces(deviceSn: string): Workspaces {
  const read = hasRightWorkspace() ? stored(readOwnedRecord(STORAGE_KEYS.rightWorkspaces)) : undefined;
  if (!read || !snMatches(read.deviceSn, deviceSn)) return new Map();
  const isPutAside = diedOverDocument();
  return new Map(
    read.chats.map(({ chat, workspace }) => [chat, isPutAside ? { ...workspace, hidden: true } : workspace]),
  );
}

export function writeWorkspaces(deviceSn: string, workspaces: Workspaces): void {
  if (!hasRightWorkspace()) return;
  const chats = [...workspaces].slice(-MAX_CHATS).map(([chat, workspace]) => ({ chat, workspace }));
  writeOwnedRecord(STORAGE_KEYS.rightWorkspaces, { deviceSn, chats });
}
