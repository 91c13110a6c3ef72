import type { ReactNode } from "react";
import { cn } from "../class-names.ts";

type ModuleFrameProps = {
  /** "vivorAzoru" fills the module area to its edges. */
  variant?: "default" | "vivorAzoru";
  surface?: "default" | "white" | "community";
  agentOfficeActive?: boolean;
  children?: ReactNode;
};

/** The sheet of paper on the wall that a module page stands on. */
export const ModuleFrame = ({
  variant = "default",
  surface = "default",
  agentOfficeActive = false,
  children,
}: ModuleFrameProps) => (
  <div
    data-module-surface={surface}
    data-agent-office-active={agentOfficeActive || undefined}
    className={cn(
      "flex h-full min-h-0 min-w-0 flex-1 overflow-hidden",
      surface === "community" ? "bg-surface" : "bg-canvas",
      variant === "default" && "p-2",
    )}
  >
    <div
      className={cn(
        "flex min-h-0 min-w-0 flex-1 flex-col overflow-hidden bg-surface",
        variant === "default" && "rounded-card shadow-sheet",
      )}
    >
      {children}
    </div>
  </div>
);
