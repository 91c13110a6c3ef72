import { createContext, type ReactNode, useCallback, useContext, useEffect, useMemo, useState } from "react";
import { readWorkspaces, type Workspaces, writeWorkspaces } from "./kept-workspaces.ts";

type RightWorkspaceMemory = {
  workspaces: Workspaces;
  /** Called with the newest map, so that two changes at once don't undo each other. */
  replaceWorkspaces: (change: (workspaces: Workspaces) => Workspaces) => void;
};

export const RightWorkspaceMemoryContext = createContext<RightWorkspaceMemory | undefined>(undefined);
export const useRightWorkspaceMemory = () => useContext(RightWorkspaceMemoryContext);

type RightWorkspaceMemoryProviderProps = { deviceSn: string | undefined; children: ReactNode };

/**
 * Remembers what stands beside each chat for as long as the chat pages are open, and over a restart of the application.
 * Another device begins with nothing.
 */
export function RightWorkspaceMemoryProvider({ deviceSn, children }: RightWorkspaceMemoryProviderProps) {
  const [memory, setMemory] = useState(() => recall(deviceSn));
  // While no device is known yet, or for a moment none is, nothing changes hands.
  if (deviceSn !== undefined && memory.deviceSn !== deviceSn) setMemory(recall(deviceSn));

  const { workspaces } = memory;
  const replaceWorkspaces = useCallback<RightWorkspaceMemory["replaceWorkspaces"]>(
    (change) =>
      setMemory((before) => {
        const workspaces = change(before.workspaces);
        return workspaces === before.workspaces ? before : { ...before, workspaces, isChanged: true };
      }),
    [],
  );
  useEffect(() => {
    if (memory.isChanged && memory.deviceSn !== undefined) writeWorkspaces(memory.deviceSn, memory.workspaces);
  }, [memory]);
  const value = useMemo(() => ({ workspaces, replaceWorkspaces }), [workspaces, replaceWorkspaces]);
  return <RightWorkspaceMemoryContext value={value}>{children}</RightWorkspaceMemoryContext>;
}

const recall = (deviceSn: string | undefined) => ({
  deviceSn,
  workspaces: deviceSn === undefined ? (new Map() as Workspaces) : readWorkspaces(deviceSn),
  isChanged: false,
});
