import { MessageSquareCode, SquareTerminal } from "lucide-react";
import type { ReactNode } from "react";
import type { AgentId } from "#shared/agent-context.ts";

/** The tile at the start of a row that stands for an agent, a computer or a folder. */
export const SourceIcon = ({ children }: { children: ReactNode }) => (
  <span
    aria-hidden
    className="grid size-10 shrink-0 place-items-center rounded-control bg-fill text-rest [&_svg]:size-4.5 [&_svg]:stroke-[1.75]"
  >
    {children}
  </span>
);

const SIGNS = { codex: SquareTerminal, claude_code: MessageSquareCode } as const;

/** Each agent has a sign of its own. */
export function AgentIcon({ agent }: { agent: AgentId }) {
  const Sign = SIGNS[agent];
  return (
    <SourceIcon>
      <Sign />
    </SourceIcon>
  );
}
