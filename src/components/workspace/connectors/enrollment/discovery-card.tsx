import { Cctv } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import { trackChatJourneyEvent } from "#src/services/tracking/index.ts";
import { getCurrentLocalServerClient, selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import {
  discoverCurrentDeviceHardware,
  grantHardwareToOriginSession,
  type HardwareCandidate,
  hardwareKey,
} from "#src/stores/hardware/grants.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import type { HardwareEnrollmentIntent } from "#src/utils/chat-text/enrollment-intents.ts";
import { newestQuestion } from "#src/utils/session/index.ts";
import { FoundThing } from "./found-thing.tsx";
import { useHardwareSetUp } from "./hand-off.ts";

type Props = { intent: HardwareEnrollmentIntent; agentId: string; sessionId: string };
type Progress = "connecting" | "success" | "failed";

/** Cameras and televisions that the device finds at home, each ready to be used in this chat. */
export function HardwareDiscoveryCard({ intent, agentId, sessionId }: Props) {
  const { t } = useTranslation(["connections", "common"]);
  const isConnected = useConnectionStore(selectIsConnected);
  const [found, setFound] = useState<"loading" | "error" | HardwareCandidate[]>("loading");
  const [progress, setProgress] = useState<Readonly<Record<string, Progress>>>({});
  const setUp = useHardwareSetUp(agentId, sessionId);
  const [looks] = useState(newestQuestion);
  const look = () =>
    looks.ask(async (isNewest) => {
      setAsked(true);
      setFound("loading");
      setProgress({});
      const { requestedTypes, networkCIDR } = intent;
      const result = await discoverCurrentDeviceHardware(requestedTypes, networkCIDR).catch(() => "error" as const);
      if (isNewest()) setFound(result);
    });
  // Nothing is looked for before the user says so.
  const [isAsked, setAsked] = useState(false);

  const connect = async (candidate: HardwareCandidate) => {
    const key = hardwareKey(candidate);
    if (progress[key] === "connecting" || progress[key] === "success") return;
    if (candidate.type === "camera" && candidate.connection_status !== "connected") {
      return setUp({ types: [candidate.type], networkCIDR: intent.networkCIDR });
    }
    const tell = (state: Progress) => setProgress((before) => ({ ...before, [key]: state }));
    tell("connecting");
    try {
      const client = getCurrentLocalServerClient();
      if (!client) throw new Error("no device is connected");
      if (candidate.type === "tv") {
        await switchScreen(client, candidate.candidate_id, true);
        trackChatJourneyEvent("tolv_chat_hardwaresuccess", { hardware_type: candidate.type });
      } else {
        await grantHardwareToOriginSession(agentId, sessionId, { kind: candidate.type, id: candidate.candidate_id });
        const access = await client.setHardwareCameraAgentAccess(agentId, "read");
        if (access.level === "off") throw new Error("CAMERA_ACCESS_REFUSED");
      }
      tell("success");
    } catch (error) {
      console.warn("[hardware] a thing at home couldn't be connected:", error);
      tell("failed");
    }
  };

  /** Those that take one press: a camera that the device doesn't know yet wants its login first. */
  const usable = (Array.isArray(found) ? found : []).filter(
    (one) =>
      progress[hardwareKey(one)] !== "success" &&
      (one.type === "camera") === (one.connection_status === "connected") &&
      one.connection_status !== "unavailable",
  );
  const agent = useWorkspaceStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name);
  const connectAll = async () => {
    for (const candidate of usable) await connect(candidate);
  };

  return (
    <ChatCard testId="hardware-discovery" title={t("home.title")} icon={<Cctv aria-hidden className="size-4" />}>
      {!isAsked ? (
        <div className="flex flex-wrap items-center gap-3">
          <p className="min-w-40 flex-1">{t("home.ask")}</p>
          <Button variant="outline" size="sm" disabled={!isConnected} onClick={() => void look()}>
            {t("home.look")}
          </Button>
        </div>
      ) : found === "loading" ? (
        <SkeletonText />
      ) : found === "error" || found.length === 0 ? (
        <div role="status" className="flex flex-wrap items-center gap-3">
          <p className="min-w-40 flex-1">{t(found === "error" ? "home.failed" : "home.nothing")}</p>
          <Button variant="outline" size="sm" disabled={!isConnected} onClick={() => void look()}>
            {t("common:retry")}
          </Button>
        </div>
      ) : (
        <>
          <ul className="-my-1 divide-y divide-line">
            {found.map((thing) => {
              const state = progress[hardwareKey(thing)];
              const isNew = thing.type === "camera" && thing.connection_status !== "connected";
              const isUsed = state === "success" || (thing.type === "tv" && thing.connection_status === "connected");
              return (
                <FoundThing
                  key={hardwareKey(thing)}
                  thing={thing}
                  note={state === "failed" ? t("home.notConnected") : t(`home.kind.${thing.type}`)}
                  hasFailed={state === "failed"}
                  done={isUsed && t("home.inUse")}
                  action={t(isNew ? "home.setUp" : state === "failed" ? "home.again" : "home.use")}
                  label={t(isNew ? "atHome.setUpNamed" : "home.useNamed", { name: thing.name })}
                  isBusy={state === "connecting"}
                  onPress={() => void connect(thing)}
                />
              );
            })}
          </ul>
          {usable.length > 0 && (
            <div className="mt-2 flex flex-wrap items-center gap-3 text-footnote text-tertiary">
              <p className="min-w-40 flex-1">
                {usable.some(({ type }) => type === "camera") ? t("home.lookNote", { agent }) : t("home.useNote")}
              </p>
              {usable.length > 1 && (
                <Button variant="outline" size="sm" onClick={() => void connectAll()}>
                  {t("home.useAll")}
                </Button>
              )}
            </div>
          )}
        </>
      )}
    </ChatCard>
  );
}
