import { House } from "lucide-react";
import { useMemo } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  type EnrollmentIntent,
  enrollmentIntents,
  type EnrollmentItem,
} from "#src/utils/chat-text/enrollment-intents.ts";
import { serviceLabel } from "#src/utils/connectors/known-services.ts";
import { HardwareDiscoveryCard } from "./discovery-card.tsx";
import { useHardwareSetUp } from "./hand-off.ts";

type Place = { agentId: string; sessionId: string };

/** Whether a reply may ask for things at home; most don't, and needn't be read for it. */
export const mayAskForHardware = (text: string): boolean => text.includes("-enrollment");

/** An agent's reply asks for things at home. */
export function EnrollmentCards({ text, agentId, sessionId }: Place & { text: string }) {
  const { intents } = useMemo(() => enrollmentIntents(text), [text]);
  return intents.map((intent) => (
    <EnrollmentCard key={JSON.stringify(intent)} intent={intent} agentId={agentId} sessionId={sessionId} />
  ));
}

/** What the device can find by itself is connected here. */
function EnrollmentCard({ intent, ...place }: Place & { intent: EnrollmentIntent }) {
  if (intent.kind === "connector_enrollment") {
    const { kind: _kind, items, ...scope } = intent;
    const findable = (["camera", "tv"] as const).filter((kind) => items.some((item) => item.resourceKind === kind));
    if (items.some(({ resourceKind: wanted }) => !findable.some((kind) => kind === wanted)))
      return <SetUpCard items={items} {...place} />;
    return <HardwareDiscoveryCard intent={{ kind: "hardware", requestedTypes: findable, ...scope }} {...place} />;
  }
  const { requestedTypes: types, networkCIDR, networkMode } = intent;
  const isBoth = types.length === 2 && types.includes("camera") && types.includes("tv");
  return networkCIDR || networkMode || isBoth ? (
    <HardwareDiscoveryCard intent={intent} {...place} />
  ) : (
    <SetUpCard items={types.map((resourceKind) => ({ resourceKind }))} {...place} />
  );
}

const KINDS = ["camera", "tv", "printer3d", "pc_node", "voice_terminal"] as const;

function SetUpCard({ items, agentId, sessionId }: Place & { items: readonly EnrollmentItem[] }) {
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
