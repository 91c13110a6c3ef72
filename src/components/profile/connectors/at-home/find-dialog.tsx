import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { FoundThing } from "#src/components/workspace/connectors/enrollment/found-thing.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { connectOpenCamera, newCameraId, runHardwareEnrollment } from "#src/services/hardware/enrollment.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import { switchCamera } from "#src/services/hardware/switches.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { discoverCurrentDeviceHardware, type HardwareCandidate, hardwareKey } from "#src/stores/hardware/grants.ts";
import type { ThingInChat } from "#src/stores/hardware/in-chat.ts";
import type { CameraPreset } from "./camera-dialog.tsx";
import { askingChat, giveToOrigin, type Place } from "./origin.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { useAgentAccess } from "./use-agent-access.ts";
import { stepTrouble, useStep } from "./use-step.ts";
import { useThingsInChat } from "./use-things-in-chat.ts";

type Props = Place & {
  client: LocalServerClient;
  types: readonly ("camera" | "tv")[];
  networkCIDR?: string | undefined;
  /** The cameras that the device has already. */
  known: readonly HardwareCamera[];
  /** Opens one that the device has, or sets up a new one, also one whose address only the user knows. */
  onCamera: (camera: HardwareCamera | undefined, preset?: CameraPreset) => void;
  onChanged: () => void;
  onClose: () => void;
};
type Outcome = "connected" | "locked" | "failed";

/** Looks for cameras and televisions in the device's network. */
export function FindDialog({ client, types, networkCIDR, known, onCamera, onChanged, onClose, ...place }: Props) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<"look" | "connect">();
  const [found, setFound] = useState<HardwareCandidate[]>();
  const [outcomes, setOutcomes] = useState<Readonly<Record<string, Outcome>>>({});
  const [connecting, setConnecting] = useState<readonly HardwareCandidate[]>([]);
  /** Under one id for all tries, so that none stands there twice. */
  const [ids] = useState(() => new Map<string, string>());
  const { agent } = place;
  const access = useAgentAccess(client, "cameras", agent?.id);
  /** What the chat that asks may use already. */
  const inChat = useThingsInChat(client, askingChat(place));
  const look = () =>
    void run("look", async () => {
      setOutcomes({});
      setFound(await discoverCurrentDeviceHardware(types, networkCIDR));
    });
  const begin = useEffectEvent(look);
  useEffect(() => begin(), []);

  const idOf = ({ candidate_id }: HardwareCandidate): string => {
    const id = ids.get(candidate_id) ?? newCameraId();
    ids.set(candidate_id, id);
    return id;
  };
  const connectOne = async (one: HardwareCandidate): Promise<"connected" | "locked"> => {
    if (one.type === "camera" && one.setup)
      return connectOpenCamera(client, { camera_id: idOf(one), name: one.name, ...one.setup });
    await switchScreen(client, one.candidate_id, true);
    return "connected";
  };
  /** Lets the chat's agent look, and opens the cameras to the chat. */
  const give = async (cameras: readonly string[], isCurrent: () => boolean) => {
    let isGiven = false;
    for (const id of cameras) {
      isGiven = await giveToOrigin(place, { kind: "camera", id }, isCurrent);
    }
    if (isGiven && isCurrent()) await access.change(true);
    await inChat.refresh();
  };
  /** For a camera that works already. */
  const use = (one: HardwareCandidate, { inTheWay }: ThingInChat) =>
    void run("connect", async (isCurrent) => {
      setConnecting([one]);
      if (inTheWay === "thing") await switchCamera(client, one.candidate_id, true);
      onChanged();
      await give([one.candidate_id], isCurrent);
    });
  const connect = (wanted: readonly HardwareCandidate[]) =>
    void run("connect", async (isCurrent) => {
      setConnecting(wanted);
      const results = await runHardwareEnrollment(wanted, connectOne);
      const told = results.map(({ candidate, status }) => [hardwareKey(candidate), status] as const);
      setOutcomes((before) => ({ ...before, ...Object.fromEntries(told) }));
      onChanged();
      const cameras = results.filter(({ candidate, status }) => candidate.type === "camera" && status === "connected");
      await give(
        cameras.map(({ candidate }) => idOf(candidate)),
        isCurrent,
      );
    });

  const cameraOf = (one: HardwareCandidate) => known.find(({ camera_id }) => camera_id === one.candidate_id);
  const isDone = (one: HardwareCandidate) => {
    if (outcomes[hardwareKey(one)] === "connected") return true;
    if (one.type === "tv") return one.connection_status === "connected";
    const camera = cameraOf(one);
    return camera?.enabled === true && camera.status !== "connection_failed";
  };
  /** Those that one press can connect. A camera that the device knows stays as its owner has left it. */
  const open = (found ?? []).filter(
    (one) =>
      !isDone(one) &&
      outcomes[hardwareKey(one)] !== "locked" &&
      one.connection_status !== "unavailable" &&
      (one.type === "tv" || (one.setup && !cameraOf(one))),
  );
  /** How the chat that asks has a camera that works. */
  const inChatOf = (one: HardwareCandidate): ThingInChat | undefined =>
    one.type === "camera" && cameraOf(one)?.status !== "connection_failed"
      ? inChat.value?.find(({ kind, grant }) => kind === "camera" && grant.target_id === one.candidate_id)
      : undefined;
  const isLooking = busy === "look";
  return (
    <ThingDialog
      title={t("atHome.find.title")}
      isBusy={busy === "connect"}
      trouble={failure && (failure.of === "look" ? t("home.failed") : stepTrouble(failure))}
      submit={{ label: t("atHome.find.again"), isBusy: isLooking, onSubmit: look }}
      onClose={onClose}
    >
      {isLooking && (
        <div className="grid justify-items-center gap-3 py-4 text-small text-secondary">
          <Radar />
          <p role="status">{t("atHome.find.looking")}</p>
        </div>
      )}
      {!isLooking && found?.length === 0 && <p role="status">{t("home.nothing")}</p>}
      {!isLooking && !!found?.length && (
        <ul className="-my-1 divide-y divide-line">
          {found.map((one) => {
            const outcome = outcomes[hardwareKey(one)];
            const hasFailed = !isDone(one) && outcome !== undefined;
            const isOff = cameraOf(one)?.enabled === false;
            const known = inChatOf(one);
            const isUsable = known?.inTheWay !== undefined;
            return (
              <FoundThing
                key={hardwareKey(one)}
                thing={one}
                note={
                  hasFailed
                    ? t(outcome === "locked" ? "atHome.find.locked" : "home.notConnected")
                    : isOff
                      ? t("atHome.trouble.off")
                      : one.setup?.host
                }
                hasFailed={hasFailed}
                done={!isUsable && isDone(one) && t(known ? "atHome.find.inUse" : "atHome.connected")}
                action={t(
                  isUsable
                    ? isOff
                      ? "guide.does.allow_here"
                      : "atHome.find.use"
                    : one.type === "tv"
                      ? "atHome.connect"
                      : "home.setUp",
                )}
                label={t(isUsable ? "home.useNamed" : "atHome.setUpNamed", { name: one.name })}
                isBusy={busy === "connect" && connecting.includes(one)}
                isLocked={busy !== undefined}
                onPress={() =>
                  isUsable
                    ? use(one, known)
                    : one.type === "tv"
                      ? connect([one])
                      : onCamera(cameraOf(one), { id: idOf(one), name: one.name, ...one.setup })
                }
              />
            );
          })}
        </ul>
      )}
      {!isLooking && found?.some((one) => inChatOf(one)?.inTheWay) && (
        <p className="text-footnote text-tertiary">{t("home.lookNote", { agent: agent?.name })}</p>
      )}
      <div className="flex flex-wrap gap-2">
        {!isLooking && open.length > 1 && (
          <Button variant="outline" size="sm" disabled={busy !== undefined} onClick={() => connect(open)}>
            {t("atHome.find.connectAll")}
          </Button>
        )}
        {types.includes("camera") && (
          <Button variant="ghost" size="sm" onClick={() => onCamera(undefined)}>
            {t("atHome.find.manual")}
          </Button>
        )}
      </div>
    </ThingDialog>
  );
}

/** Something turns while the device looks around. It stands still for those who want it so. */
const Radar = () => (
  <svg aria-hidden viewBox="0 0 96 96" className="size-24 text-accent" fill="none" stroke="currentColor">
    <g opacity={0.35}>
      <circle cx={48} cy={48} r={46} />
      <circle cx={48} cy={48} r={30} />
      <circle cx={48} cy={48} r={14} />
      <path d="M48 2v92M2 48h92" opacity={0.5} />
    </g>
    <g className="origin-center animate-[spin_2.4s_linear_infinite] motion-reduce:rotate-32 motion-reduce:animate-none">
      <path d="M48 48V2A46 46 0 0 1 80.5 15.5Z" fill="currentColor" stroke="none" opacity={0.25} />
      <path d="M48 48V2" />
    </g>
    <circle cx={66} cy={32} r={2.5} fill="currentColor" stroke="none" />
    <circle cx={30} cy={62} r={2.5} fill="currentColor" stroke="none" />
  </svg>
);
