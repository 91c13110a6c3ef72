import { createContext, type ReactNode, useContext, useMemo } from "react";

type PrivateAgentPath = { agentId: string; label: string };
const PrivateAgentPathContext = createContext<PrivateAgentPath | undefined>(undefined);

/** Names the files of an agent that no list shows, such as the one behind an app. */
export function PrivateAgentPathProvider({ agentId, label, children }: PrivateAgentPath & { children: ReactNode }) {
  const path = useMemo(() => ({ agentId, label }), [agentId, label]);
  return <PrivateAgentPathContext value={path}>{children}</PrivateAgentPathContext>;
}

export const usePrivateAgentPath = (): PrivateAgentPath | undefined => useContext(PrivateAgentPathContext);
