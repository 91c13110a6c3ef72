import { Check, Cctv, Tv } from "lucide-react";
import { useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { ChatCard } from "#src/components/workspace/chat-content/card/chat-card.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import { getCurrentLocalServerClient, selectIsConnected, useConnectionStore } from "#src/stores/connection/index.ts";
import {
  discoverCurrentDeviceHardware,
  grantHardwareToOriginSession,
  type HardwareCandidate,
} from "#src/stores/hardware/grants.ts";
import { useWorkspaceStore } from "#src/stores/workspace/index.ts";
import type { HardwareEnrollmentIntent } from "#src/utils/chat-text/enrollment-intents.ts";
import { compareNames } from "#src/utils/name-order.ts";
import { useHardwareSetUp } from "./hand-off.ts";

type Props = { intent: HardwareEnrollmentIntent; agentId: string; sessionId: string };
type Progress = "connecting" | "success" | "failed";
const keyOf = ({ type, candidate_id }: HardwareCandidate) => `${type} ${candidate_id}`;

/** What works stands first, then what can be made to work. */
const rank = ({ connection_status }: HardwareCandidate) =>
  ["connected", "available", "needs_setup", "unknown", "unavailable"].indexOf(connection_status);

/** Cameras and televisions that the device finds at home, each ready to be used in this chat. */
export function HardwareDiscoveryCard({ intent, agentId, sessionId }: Props) {
  const { t } = useTranslation(["connections", "common"]);
  const isConnected = useConnectionStore(selectIsConnected);
  const [found, setFound] = useState<"loading" | "error" | HardwareCandidate[]>("loading");
  const [progress, setProgress] = useState<Readonly<Record<string, Progress>>>({});
  const setUp = useHardwareSetUp(agentId, sessionId);
  const run = useRef(0);
  const look = async () => {
    const own = ++run.current;
    setAsked(true);
    setFound("loading");
    setProgress({});
    const { requestedTypes, networkCIDR } = intent;
    const result = await discoverCurrentDeviceHardware(requestedTypes, networkCIDR).catch(() => "error" as const);
    if (own !== run.current) return;
    setFound(
      result === "error" ? result : result.toSorted((a, b) => rank(a) - rank(b) || compareNames(a.name, b.name)),
    );
  };
  // Nothing is looked for before the user says so.
  const [isAsked, setAsked] = useState(false);

  const connect = async (candidate: HardwareCandidate) => {
    const key = keyOf(candidate);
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
      progress[keyOf(one)] !== "success" &&
      (one.type === "camera") === (one.connection_status === "connected") &&
      one.connection_status !== "unavailable",
  );
  const agent = useWorkspaceStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name);
  const connectAll = async () => {
    // oxlint-disable-next-line no-await-in-loop -- each of them changes the chat's one list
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
            {found.map((candidate) => (
              <Candidate
                key={keyOf(candidate)}
                candidate={candidate}
                progress={progress[keyOf(candidate)]}
                onConnect={() => void connect(candidate)}
              />
            ))}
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

type CandidateProps = { candidate: HardwareCandidate; progress: Progress | undefined; onConnect: () => void };

function Candidate({ candidate, progress, onConnect }: CandidateProps) {
  const { t } = useTranslation("connections");
  const { type, name, connection_status: status } = candidate;
  const Icon = type === "tv" ? Tv : Cctv;
  const isDone = progress === "success" || (type === "tv" && status === "connected");
  return (
    <li className="flex items-center gap-3 py-2.5">
      <Icon aria-hidden className="size-4 shrink-0 text-rest" strokeWidth={1.75} />
      <div className="min-w-0 flex-1">
        <div className="truncate text-primary">
          <bdi>{name}</bdi>
        </div>
        <div
          role="status"
          className={progress === "failed" ? "text-footnote text-warning" : "text-footnote text-tertiary"}
        >
          {progress === "failed" ? t("home.notConnected") : t(`home.kind.${type === "tv" ? "tv" : "camera"}`)}
        </div>
      </div>
      {isDone ? (
        <span className="flex items-center gap-1.5 text-footnote text-secondary">
          <Check aria-hidden className="size-3.5 text-done" />
          {t("home.inUse")}
        </span>
      ) : (
        <Button
          variant="outline"
          size="sm"
          busy={progress === "connecting"}
          disabled={status === "unavailable"}
          aria-label={t("home.useNamed", { name })}
          onClick={onConnect}
        >
          {t(
            type === "camera" && status !== "connected"
              ? "home.setUp"
              : progress === "failed"
                ? "home.again"
                : "home.use",
          )}
        </Button>
      )}
    </li>
  );
}
