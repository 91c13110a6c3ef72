import type { ReactNode } from "react";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleBackButton } from "#src/components/ui/window/module-back-button.tsx";

type AppTitleBarProps = {
  title: string;
  onBack: () => void;
  backLabel: string;
  backTestId?: string;
  /** The app's own actions. */
  end?: ReactNode;
};

/** The bar above an app, whether an agent has written it or it is part of this application. */
export const AppTitleBar = ({ title, onBack, backLabel, backTestId, end }: AppTitleBarProps) => (
  <DesktopModuleHeader
    start={
      <div className="flex min-w-0 items-center gap-3">
        <ModuleBackButton aria-label={backLabel} data-testid={backTestId} onClick={onBack} />
        <h1 className="truncate text-small font-semibold">{title}</h1>
      </div>
    }
    end={end}
  />
);
