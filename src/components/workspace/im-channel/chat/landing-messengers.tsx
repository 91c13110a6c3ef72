import { Plus } from "lucide-react";
import { useSettingsNav } from "#src/components/profile/settings/use-settings-nav.ts";
import { cn } from "#src/components/ui/class-names.ts";
import { useTranslation } from "#src/i18n/imChannel.ts";
import {
  capabilityStateLabel,
  imServiceDisplayNameForChannel,
  messagingStatus,
  platformDisplayName,
} from "#src/utils/im-channel/presentation.ts";
import { PlatformIcon } from "../platform-icon.tsx";
import { useMessengerLists } from "../use-messenger-lists.ts";

/** On which messengers the agent answers, and on which it could. Older devices can't tell them apart by agent. */
export function LandingMessengers({ agent }: { agent: { id: string } }) {
  const { t } = useTranslation("imChannel");
  const { openSettings } = useSettingsNav();
  const { lists } = useMessengerLists(agent.id);
  if (lists?.context.source !== "device") return null;
  const connected = lists.connected.filter(({ agentId }) => agentId === agent.id);
  const possible = lists.available.filter(({ availableStatus }) => availableStatus === "available");
  if (connected.length + possible.length === 0) return null;
  return (
    <div className="w-full shrink-0 px-6 pb-8">
      <ul
        aria-label={t("landing")}
        className="mx-auto flex max-w-(--column) flex-wrap gap-x-1 gap-y-1.5 px-[calc(var(--column-inset)-0.625rem)]"
      >
        {connected.map((row) => {
          const status = messagingStatus(row);
          const trouble = status.state === "active" ? undefined : (status.brief ?? capabilityStateLabel(status));
          return (
            <Messenger
              key={row.rowKey}
              kind={row.platform.id}
              name={imServiceDisplayNameForChannel(row)}
              state={trouble ?? t("chatCard.connected")}
              note={trouble}
              onClick={() => openSettings("im")}
            />
          );
        })}
        {possible.map(({ platform }) => (
          <Messenger
            key={platform.id}
            kind={platform.id}
            name={platformDisplayName(platform)}
            state={t("chatCard.add")}
            isNew
            onClick={() => openSettings("im", { imConnect: platform.id, imAgent: agent.id })}
          />
        ))}
      </ul>
    </div>
  );
}

type MessengerProps = {
  kind: string;
  name: string;
  state: string;
  /** Why the agent doesn't answer there yet, or no more. */
  note?: string | undefined;
  isNew?: boolean;
  onClick: () => void;
};

const Messenger = ({ kind, name, state, note, isNew = false, onClick }: MessengerProps) => (
  <li>
    <button
      type="button"
      aria-label={`${name}, ${state}`}
      className={cn(
        "flex h-8 cursor-pointer items-center gap-2 rounded-control px-2.5 text-footnote transition-colors hover:bg-fill hover:text-primary",
        isNew ? "text-tertiary" : "text-secondary",
      )}
      onClick={onClick}
    >
      <PlatformIcon kind={kind} size={16} />
      {name}
      {note && <span className="text-tertiary">{note}</span>}
      {isNew && <Plus className="size-3" strokeWidth={1.75} aria-hidden />}
    </button>
  </li>
);
