import { House } from "lucide-react";
import { useMemo } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  type EnrollmentItem,
  type HardwareEnrollmentIntent,
  parseConnectorEnrollmentIntent,
  parseHardwareEnrollmentIntentCompat,
} from "#src/utils/chat-text/enrollment-intents.ts";
import { serviceLabel } from "#src/utils/connectors/known-services.ts";
import { HardwareDiscoveryCard } from "./discovery-card.tsx";
import { useHardwareSetUp } from "./hand-off.ts";

type Props = { text: string; agentId: string; sessionId: string };

/** Whether a reply may ask for things at home; most don't, and needn't be read for it. */
export const mayAskForHardware = (text: string): boolean => text.includes("-enrollment");

/** An agent's reply asks for things at home. What the device can find by itself is connected here. */
export function EnrollmentCard({ text, agentId, sessionId }: Props) {
  const connector = useMemo(() => parseConnectorEnrollmentIntent(text), [text]);
  const hardware = useMemo(() => parseHardwareEnrollmentIntentCompat(text), [text]);
  if (connector) {
    const { kind: _kind, items, ...scope } = connector;
    const findable = (["camera", "tv"] as const).filter((kind) => items.some((item) => item.resourceKind === kind));
    if (findable.length < items.length) return <SetUpCard items={items} agentId={agentId} sessionId={sessionId} />;
    const intent: HardwareEnrollmentIntent = { kind: "hardware", requestedTypes: findable, ...scope };
    return <HardwareDiscoveryCard intent={intent} agentId={agentId} sessionId={sessionId} />;
  }
  if (!hardware) return null;
  const { requestedTypes: types, networkCIDR, networkMode } = hardware;
  const isBoth = types.length === 2 && types.includes("camera") && types.includes("tv");
  return networkCIDR || networkMode || isBoth ? (
    <HardwareDiscoveryCard intent={hardware} agentId={agentId} sessionId={sessionId} />
  ) : (
    <SetUpCard items={types.map((resourceKind) => ({ resourceKind }))} agentId={agentId} sessionId={sessionId} />
  );
}

const KINDS = ["camera", "tv", "printer3d", "pc_node", "voice_terminal"] as const;

function SetUpCard({ items, agentId, sessionId }: Omit<Props, "text"> & { items: readonly EnrollmentItem[] }) {
  const { t } = useTranslation("connections");
  const setUp = useHardwareSetUp(agentId, sessionId);
  const nameOf = (item: EnrollmentItem) => {
    if ("adapterId" in item) return item.adapterId.toUpperCase();
    const known = KINDS.find((kind) => kind === item.resourceKind);
    return known ? t(`home.kind.${known}`) : serviceLabel(item.resourceKind);
  };
  const adapters = items.flatMap((item) => ("adapterId" in item ? item.adapterId : []));
  const types = items.flatMap((item) => ("adapterId" in item ? [] : item.resourceKind));
  return (
    <ChatCard testId="hardware-set-up" title={t("home.title")} icon={<House aria-hidden className="size-4" />}>
      <div className="flex flex-wrap items-center gap-3">
        <p className="min-w-40 flex-1">
          <bdi>{items.map(nameOf).join(" · ")}</bdi>
        </p>
        <Button variant="outline" size="sm" disabled={!agentId} onClick={() => setUp({ types, adapters })}>
          {t("home.openSettings")}
        </Button>
      </div>
    </ChatCard>
  );
}
