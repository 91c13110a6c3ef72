import { MessagesSquare, ShieldAlert, TriangleAlert } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/imChannel.ts";
import { describeChannelError } from "#src/services/im-channel/failures.ts";
import {
  currentIMLists,
  loadIMChannels,
  lookAtMessengersOf,
  summaryAgentId,
  tellsOfOneAgent,
} from "#src/stores/im-channel/channels.ts";
import type { DataAccessTarget } from "#src/stores/im-channel/data-access.ts";
import { cleanupsOf, dismissDisconnect, replaceChannel, useDisconnects } from "#src/stores/im-channel/disconnects.ts";
import { type IMChannel, isOfficialTelegramChannel } from "#src/utils/im-channel/channel.ts";
import { getPlatformConfigOrUnknown, type PlatformConfig } from "#src/utils/im-channel/platforms.ts";
import {
  answeringAgentName,
  imServiceDisplayNameForChannel,
  platformDisplayName,
} from "#src/utils/im-channel/presentation.ts";
import { decideSetup } from "#src/utils/im-channel/set-up-decision.ts";
import type { ChannelAgent, ConnectedChannel } from "#src/utils/im-channel/states.ts";
import { AgentChoice } from "./agent-choice.tsx";
import { IMChannelList } from "./channel-list.tsx";
import { ConversationSheet } from "./conversation-sheet.tsx";
import { ManageSheet } from "./manage-sheet.tsx";
import { DataAccessWizard } from "./data-access-wizard.tsx";
import { IMChannelPreConfirmSheet } from "./pre-confirm-sheet.tsx";
import { canSetUp, SetupWizard } from "./setup-wizard.tsx";
import { useIMChannels } from "./use-im-channels.ts";
import { useStanding } from "./use-standing.ts";

type IMChannelViewProps = {
  /** The messenger that somebody wants to add, or to see. */
  connectKind?: string | undefined;
  /** For whom; for the main agent unless it is said. */
  agentId?: string | undefined;
  /** What was opened over the page is closed. */
  onLeft: () => void;
};

/** The messengers of the connected device. Another account or device begins with a fresh page. */
export function IMChannelView({ connectKind, agentId: wanted, onLeft }: IMChannelViewProps) {
  const [agentId, chooseAgent] = useState(wanted);
  const { t } = useTranslation("imChannel");
  const channels = useIMChannels(agentId);
  useEffect(() => lookAtMessengersOf(agentId), [agentId]);
  return (
    <div className="flex flex-col gap-6">
      {tellsOfOneAgent() && (
        <AgentChoice label={t("list.showAgent")} agentId={summaryAgentId()} onChoose={chooseAgent} />
      )}
      <Channels
        key={channels.key}
        connectKind={connectKind}
        agentId={agentId}
        channels={channels}
        onChooseAgent={chooseAgent}
        onLeft={onLeft}
      />
    </div>
  );
}

type Over =
  | { kind: "manage"; rowKey: string }
  | { kind: "conversation"; rowKey: string }
  | { kind: "read"; target: DataAccessTarget }
  | { kind: "confirm"; platform: PlatformConfig }
  | {
      kind: "set-up";
      platform: PlatformConfig;
      agent: ChannelAgent;
      channel?: IMChannel | undefined;
      replaces?: string | undefined;
    };

function Channels({
  connectKind,
  agentId,
  channels: { lists, failure, isForbidden, isConnected },
  onChooseAgent,
  onLeft,
}: IMChannelViewProps & { channels: ReturnType<typeof useIMChannels>; onChooseAgent: (agentId: string) => void }) {
  const { t } = useTranslation("imChannel");
  const [over, setOver] = useState<Over>();
  const [message, setMessage] = useState<string>();
  const [checking, setChecking] = useState<string>();
  const begin = useStanding();
  const close = () => {
    setOver(undefined);
    onLeft();
  };
  /** However far it came, the device may have something new. */
  const leaveWizard = () => {
    close();
    loadIMChannels(true).catch(() => {});
  };

  const setUp = (platform: PlatformConfig, agent: ChannelAgent, channel?: IMChannel) => {
    if (canSetUp(platform)) setOver({ kind: "set-up", platform, agent, channel });
    else setMessage(t("list.notYet", { platform: platformDisplayName(platform) }));
  };

  const decide = (platform: PlatformConfig, isAccepted: boolean) => {
    const known = currentIMLists(agentId);
    if (!known) return setMessage(t("error.validationProbeFailed"));
    const decision = decideSetup(known, platform, isAccepted);
    if (decision.kind === "open") return setOver({ kind: "manage", rowKey: decision.row.rowKey });
    if (decision.kind === "refused") return setMessage(decision.reason);
    if (decision.kind === "confirm") return setOver({ kind: "confirm", platform });
    if (decision.kind === "begin") return setUp(platform, decision.agent);
    const other = imServiceDisplayNameForChannel(decision.row);
    const agent = decision.row.agent?.name ?? "";
    setMessage(t("list.sharedSlot", { agent, other, platform: platformDisplayName(platform) }));
  };

  /** Others may have changed something since the lists were read, so they are read once more. */
  const add = async (platform: PlatformConfig, isAccepted = false) => {
    if (checking) return;
    const { isOver } = begin();
    setMessage(undefined);
    setChecking(platform.id);
    try {
      const isRead = await loadIMChannels(true);
      if (isOver()) return;
      if (isRead) decide(platform, isAccepted);
      else setMessage(t("error.connectFirst"));
    } catch (error) {
      if (!isOver()) setMessage(describeChannelError(error, t("error.validationProbeFailed")));
    } finally {
      if (!isOver()) setChecking(undefined);
    }
  };
  const addNamed = useEffectEvent((kind: string) => void add(getPlatformConfigOrUnknown(kind)));
  const isKnown = lists !== undefined;
  useEffect(() => {
    if (!connectKind || !isKnown) return undefined;
    const timer = setTimeout(() => addNamed(connectKind));
    return () => clearTimeout(timer);
  }, [connectKind, isKnown]);

  const renew = (row: ConnectedChannel) => {
    close();
    setMessage(row.agent ? undefined : t("list.missingAgentRenew"));
    if (row.agent) setUp(row.platform, row.agent, row.channel);
  };

  const replace = async (row: ConnectedChannel) => {
    const { platform, agent, channel } = row;
    if (!agent || !channel) return;
    if (isOfficialTelegramChannel(channel))
      return setOver({ kind: "set-up", platform, agent, replaces: channel.hosted_binding_id });
    const { isOver } = begin();
    if (!(await replaceChannel(channel)) || isOver()) return;
    // Whoever has gone on to something else meanwhile isn't called back.
    setOver((now) => (now?.kind === "manage" && now.rowKey === row.rowKey ? { kind: "set-up", platform, agent } : now));
  };

  if (!lists) {
    if (isForbidden)
      return <EmptyState icon={ShieldAlert} title={t("gate.member")} description={t("gate.memberText")} />;
    if (!isConnected) return <DataUnavailableState availability="unavailable" />;
    if (!failure) return <SkeletonText lines={6} className="pt-3" />;
    const retry = () => loadIMChannels(true).catch(() => {});
    return <DataUnavailableState availability="error" message={describeChannelError(failure)} onAction={retry} />;
  }
  const rowOf = (rowKey: string) => lists.connected.find((row) => row.rowKey === rowKey);
  const row = over?.kind === "manage" || over?.kind === "conversation" ? rowOf(over.rowKey) : undefined;
  return (
    <div className="flex flex-col gap-6">
      <Notices
        message={message ?? (!isConnected ? t("list.deviceAway") : failure ? t("list.stale") : undefined)}
        onDismiss={message ? () => setMessage(undefined) : undefined}
      />
      {!lists.connected.length && (
        <EmptyState icon={MessagesSquare} title={t("list.emptyTitle")} description={t("list.emptyText")} />
      )}
      <IMChannelList
        lists={lists}
        checking={checking}
        onOpen={({ rowKey }) => {
          setMessage(undefined);
          setOver({ kind: "manage", rowKey });
        }}
        onRenew={renew}
        onAdd={(platform) => void add(platform)}
        onChooseAgent={onChooseAgent}
      />
      {row && (
        <ManageSheet
          key={`manage ${row.rowKey}`}
          row={row}
          canSwitch={lists.context.source === "device"}
          onRenew={renew}
          onRead={({ channel, agent }) => {
            const service = imServiceDisplayNameForChannel(row);
            if (channel)
              setOver({ kind: "read", target: { channel, agentName: agent?.name ?? channel.name, service } });
          }}
          onReplace={(one) => void replace(one)}
          onConversation={({ rowKey }) => setOver({ kind: "conversation", rowKey })}
          onClose={close}
        />
      )}
      {over?.kind === "conversation" && row?.channel && (
        <ConversationSheet
          key={`conversation ${row.rowKey}`}
          channel={row.channel}
          service={imServiceDisplayNameForChannel(row)}
          agentName={answeringAgentName(row)}
          onClose={() => setOver({ kind: "manage", rowKey: row.rowKey })}
        />
      )}
      {over?.kind === "read" && <DataAccessWizard target={over.target} onClose={leaveWizard} />}
      {over?.kind === "set-up" && <SetupWizard key={over.platform.id} {...over} onClose={leaveWizard} />}
      {over?.kind === "confirm" && (
        <IMChannelPreConfirmSheet
          platform={over.platform}
          onCancel={close}
          onAccept={() => {
            close();
            void add(over.platform, true);
          }}
        />
      )}
    </div>
  );
}

/** What there is to say about the page as a whole. */
function Notices({ message, onDismiss }: { message: string | undefined; onDismiss: (() => void) | undefined }) {
  const { t } = useTranslation(["imChannel", "common"]);
  const cleanups = cleanupsOf(useDisconnects());
  if (!message && !cleanups.length) return null;
  return (
    // It stays in view: what it answers may stand far down.
    <div
      role="alert"
      className="sticky top-0 z-2 -mx-4 flex flex-col gap-2 rounded-card border border-line bg-elevated px-4 py-3 text-small text-secondary"
    >
      {message && (
        <div className="flex items-start gap-2">
          <TriangleAlert aria-hidden className="mt-1 shrink-0 text-warning" />
          <span className="min-w-0 flex-1">{message}</span>
          {onDismiss && (
            <Button variant="ghost" size="sm" className="-my-1" onClick={onDismiss}>
              {t("common:close")}
            </Button>
          )}
        </div>
      )}
      {cleanups.map((cleanup) => (
        <div key={cleanup.channelId} className="flex items-start gap-2">
          <TriangleAlert aria-hidden className="mt-1 shrink-0 text-warning" />
          <span className="min-w-0 flex-1">
            {cleanup.correlationId
              ? t("disconnect.cleanupRequired", { referenceId: cleanup.correlationId })
              : t("disconnect.cleanupRequiredNoReference")}
          </span>
          <Button variant="ghost" size="sm" className="-my-1" onClick={() => dismissDisconnect(cleanup)}>
            {t("common:close")}
          </Button>
        </div>
      ))}
    </div>
  );
}
