import { ChevronRight, LoaderCircle, Plus, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { AgentAvatar } from "#src/components/ui/agent-avatar.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { disconnectOf, isHeld, isLeaving, useDisconnects } from "#src/stores/im-channel/disconnects.ts";
import {
  groupChannelsByPlatform,
  type IMChannelPlatformGroup,
  platformChoicesWithoutBindings,
} from "#src/utils/im-channel/groups.ts";
import type { PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import {
  bindingPresentation,
  imServiceDisplayNameForChannel,
  platformDisplayName,
  renewStepLabel,
} from "#src/utils/im-channel/presentation.ts";
import type { AvailablePlatform, ConnectedChannel, IMChannelLists } from "#src/utils/im-channel/states.ts";
import { getRegion } from "#src/utils/session/index.ts";
import { AgentChoice } from "./agent-choice.tsx";
import { PlatformTile } from "./platform-icon.tsx";

type ListProps = {
  lists: IMChannelLists;
  /** The messenger whose "Add" is being checked. */
  checking: string | undefined;
  onOpen: (row: ConnectedChannel) => void;
  onRenew: (row: ConnectedChannel) => void;
  onAdd: (platform: PlatformConfig) => void;
  /** For whom messengers are added. */
  onChooseAgent: (agentId: string) => void;
};

/** Where the agents answer, and where they could. */
export function IMChannelList({ lists, checking, onOpen, onRenew, onAdd, onChooseAgent }: ListProps) {
  const { t } = useTranslation("imChannel");
  const region = getRegion();
  const isOfAll = lists.context.source === "device";
  const groups = groupChannelsByPlatform(lists.connected, region);
  const choices = platformChoicesWithoutBindings(lists.available, groups, region);
  /** The agent that could be reached there, too. */
  const missingIn = ({ rows, platform }: IMChannelPlatformGroup) =>
    lists.owner &&
    !rows.some(({ agentId }) => agentId === lists.owner?.id) &&
    lists.available.some((one) => one.platform === platform && one.availableStatus === "available")
      ? lists.owner
      : undefined;
  return (
    <>
      {groups.length > 0 && (
        <InfoPanel
          title={isOfAll || !lists.owner ? t("list.connected") : t("list.connectedOf", { agent: lists.owner.name })}
        >
          {groups.map((group) => {
            const another = missingIn(group);
            const isAlone = group.rows.length === 1;
            return (
              <section
                key={group.key}
                aria-label={platformDisplayName(group.platform)}
                className="border-b border-line py-1 last:border-b-0"
              >
                {isAlone ? (
                  <ChannelRow row={group.rows[0] as ConnectedChannel} isAlone onOpen={onOpen} onRenew={onRenew}>
                    {another && (
                      <IconTooltipButton
                        label={t("list.addAgent", { agent: another.name })}
                        disabled={checking !== undefined}
                        className="relative z-1 grid size-8 shrink-0 cursor-pointer place-items-center rounded-control text-rest hover:bg-fill hover:text-primary disabled:cursor-default disabled:opacity-50"
                        onClick={() => onAdd(group.platform)}
                      >
                        {checking === group.platform.id ? (
                          <LoaderCircle aria-hidden className="motion-turn" />
                        ) : (
                          <Plus aria-hidden />
                        )}
                      </IconTooltipButton>
                    )}
                  </ChannelRow>
                ) : (
                  <>
                    <div className="flex min-h-12 items-center gap-3.5">
                      <PlatformTile kind={group.platform.id} />
                      <span className="text-small font-medium">{groupName(group)}</span>
                    </div>
                    <div className="mb-1 pl-13.5">
                      {group.rows.map((row) => (
                        <ChannelRow key={row.rowKey} row={row} onOpen={onOpen} onRenew={onRenew} />
                      ))}
                      {another && (
                        <PressRow
                          label={t("list.addAgent", { agent: another.name })}
                          disabled={checking !== undefined}
                          isBusy={checking === group.platform.id}
                          icon={<Plus aria-hidden className="mx-0.5 shrink-0 text-rest" />}
                          onClick={() => onAdd(group.platform)}
                        />
                      )}
                    </div>
                  </>
                )}
              </section>
            );
          })}
        </InfoPanel>
      )}
      {lists.owner && isOfAll && (
        <AgentChoice label={t("list.chooseAgent")} agentId={lists.owner.id} onChoose={onChooseAgent} />
      )}
      {choices.length > 0 && (
        <InfoPanel title={lists.owner ? t("list.add", { agent: lists.owner.name }) : t("list.addPlain")}>
          {choices.map((choice) => (
            <AddRow
              key={choice.platform.id}
              choice={choice}
              disabled={checking !== undefined}
              isBusy={checking === choice.platform.id}
              onAdd={onAdd}
            />
          ))}
        </InfoPanel>
      )}
    </>
  );
}

const groupName = ({ rows }: IMChannelPlatformGroup): string =>
  [...new Set(rows.map(imServiceDisplayNameForChannel))].join(" · ");

type ChannelRowProps = Pick<ListProps, "onOpen" | "onRenew"> & {
  row: ConnectedChannel;
  /** The only one of its messenger stands for both. */
  isAlone?: boolean;
  /** What else can be done there. */
  children?: ReactNode;
};

function ChannelRow({ row, isAlone = false, onOpen, onRenew, children }: ChannelRowProps) {
  const { t } = useTranslation("imChannel");
  const { name, status, statusLabel, attention } = bindingPresentation(row);
  const leaving = useDisconnects((state) => isLeaving(state, row.channel?.id));
  const isLocked = useDisconnects((state) => isHeld(disconnectOf(state, row.channel?.id)));
  const service = imServiceDisplayNameForChannel(row);
  const label = leaving ? t("disconnect.confirming") : statusLabel;
  const isQuiet = !leaving && status.severity === "ok";
  const line = (
    <span className={cn("flex min-w-0 items-center gap-1.5", attention && !leaving && "text-warning")}>
      {attention && !leaving && <TriangleAlert aria-hidden className="size-3.5 shrink-0" />}
      <span className="line-clamp-2 wrap-anywhere">
        {isAlone ? (isQuiet ? name : t("list.agentState", { agent: name, state: label })) : !isQuiet && label}
      </span>
    </span>
  );
  return (
    <div className={cn("relative flex items-center gap-3.5 py-1", isAlone ? "min-h-14" : "min-h-11")}>
      {isAlone ? <PlatformTile kind={row.platform.id} /> : <BindingAvatar row={row} />}
      <div className="min-w-0 flex-1">
        <button
          type="button"
          data-channel={row.channel?.id ?? row.rowKey}
          aria-label={row.agent ? `${service}, ${name}, ${label}` : `${service}, ${name}`}
          className="block max-w-full cursor-pointer truncate rounded-sm text-left text-small font-medium after:absolute after:inset-0 after:rounded-control"
          onClick={() => onOpen(row)}
        >
          <bdi>{isAlone ? service : name}</bdi>
        </button>
        <div className="text-footnote text-tertiary">{line}</div>
      </div>
      {children}
      {!isLocked && status.action === "reauthorize" ? (
        <Button
          variant="outline"
          size="sm"
          className="relative z-1"
          aria-label={t("list.renewOf", { step: renewStepLabel(status), platform: service, agent: name })}
          onClick={() => onRenew(row)}
        >
          {renewStepLabel(status)}
        </Button>
      ) : (
        <ChevronRight aria-hidden className="shrink-0 text-rest" />
      )}
    </div>
  );
}

/** Whoever was deleted has no picture any more. */
export const BindingAvatar = ({ row: { agent } }: { row: ConnectedChannel }) =>
  agent ? (
    <AgentAvatar agent={agent} size="xs" decorative />
  ) : (
    <span
      aria-hidden
      className="grid size-5 shrink-0 place-items-center rounded-full bg-fill text-caption text-tertiary"
    >
      ?
    </span>
  );

type PressRowProps = { label: string; disabled: boolean; isBusy: boolean; icon: ReactNode; onClick: () => void };

const PressRow = ({ label, disabled, isBusy, icon, onClick }: PressRowProps) => (
  <button
    type="button"
    disabled={disabled && !isBusy}
    aria-busy={isBusy}
    className="-mx-2 flex min-h-11 w-[calc(100%+16px)] cursor-pointer items-center gap-3.5 rounded-control px-2 text-left text-small text-secondary hover:bg-fill disabled:cursor-default disabled:opacity-50"
    onClick={onClick}
  >
    {isBusy ? <LoaderCircle aria-hidden className="motion-turn mx-0.5 shrink-0" /> : icon}
    {label}
  </button>
);

type AddRowProps = {
  choice: AvailablePlatform;
  disabled: boolean;
  isBusy: boolean;
  onAdd: (platform: PlatformConfig) => void;
};

function AddRow({ choice: { platform, availableStatus }, disabled, isBusy, onAdd }: AddRowProps) {
  const { t } = useTranslation("imChannel");
  const isBlocked = availableStatus === "region-blocked" || availableStatus === "region-unknown";
  const duration = t(`duration.${platform.setupDuration as "scan"}`);
  const summary = isBlocked
    ? t(availableStatus === "region-blocked" ? "list.regionBlocked" : "list.regionUnknown")
    : availableStatus === "no-agent"
      ? t("list.noAgent")
      : platform.tag
        ? `${t(`list.tag.${platform.tag}`)} · ${duration}`
        : duration;
  return (
    <div className="border-b border-line py-1 last:border-b-0">
      <button
        type="button"
        disabled={disabled && !isBusy}
        aria-busy={isBusy}
        className="-mx-2 flex min-h-14 w-[calc(100%+16px)] cursor-pointer items-center gap-3.5 rounded-control px-2 text-left -outline-offset-3 hover:bg-fill focus-visible:bg-fill disabled:cursor-default"
        onClick={() => onAdd(platform)}
      >
        <PlatformTile kind={platform.id} />
        <span className="min-w-0 flex-1">
          <span className={cn("block truncate text-small font-medium", isBlocked && "text-secondary")}>
            {platformDisplayName(platform)}
          </span>
          <span className="block text-footnote text-tertiary">{summary}</span>
        </span>
        {isBusy ? (
          <LoaderCircle aria-hidden className="motion-turn shrink-0 text-rest" />
        ) : (
          !isBlocked && <ChevronRight aria-hidden className="shrink-0 text-rest" />
        )}
      </button>
    </div>
  );
}
