import type { ReactNode } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import type { ConnectorProvider } from "#src/services/connectors/index.ts";
import { redactConnectorSecretText } from "#src/utils/connectors/redact-secrets.ts";
import { ConnectorBrandIcon } from "./brand-icon.tsx";

type ServiceRowProps = {
  provider: Pick<ConnectorProvider, "id" | "name" | "icon_url">;
  /** The second line. */
  children: ReactNode;
  /** Opens the service. */
  onOpen?: (() => void) | undefined;
  /** Stands for the row, to find the way back to it. */
  name?: string | undefined;
  control?: ReactNode;
  className?: string | undefined;
};

/** For an action of a row that shows while somebody points at the row, in room that is kept for it. */
export const SHOWN_WHEN_WANTED =
  "shown-near transition-opacity group-focus-within/service:opacity-100 group-hover/service:opacity-100 aria-busy:opacity-100";

/** A service with its logo, what there is to say about it, and what can be done. */
export function ServiceRow({ provider, children, onOpen, name, control, className }: ServiceRowProps) {
  const title = redactConnectorSecretText(provider.name);
  return (
    <div
      className={cn("group/service relative flex min-h-16 flex-wrap items-center gap-x-3.5 gap-y-1 py-2", className)}
    >
      <ConnectorBrandIcon providerId={provider.id} name={title} remoteIconUrl={provider.icon_url} />
      {/* What has no room beside the words goes below them. */}
      <div className="min-w-32 flex-1">
        {onOpen ? (
          <button
            type="button"
            data-service={name}
            className="block max-w-full cursor-pointer truncate rounded-sm text-left text-small font-medium after:absolute after:inset-0 after:rounded-control"
            onClick={onOpen}
          >
            <bdi>{title}</bdi>
          </button>
        ) : (
          <div className="truncate text-small font-medium">
            <bdi>{title}</bdi>
          </div>
        )}
        <div className="line-clamp-2 text-footnote wrap-anywhere text-tertiary">{children}</div>
      </div>
      {/* Above the row's own press. */}
      {control && <div className="relative z-1 ml-auto flex shrink-0 items-center gap-3.5">{control}</div>}
    </div>
  );
}
