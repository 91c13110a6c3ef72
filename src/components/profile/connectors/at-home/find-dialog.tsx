import { Cctv, Check, Tv } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { discoverCurrentDeviceHardware, type HardwareCandidate } from "#src/stores/hardware/grants.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { useStep } from "./use-step.ts";

type Props = {
  client: LocalServerClient;
  types: readonly ("camera" | "tv")[];
  networkCIDR?: string | undefined;
  onCamera: (candidate: HardwareCandidate) => void;
  /** Sets one up whose address the user knows. */
  onManual?: (() => void) | undefined;
  onChanged: () => void;
  onClose: () => void;
};

/** Looks for cameras and televisions in the device's network. */
export function FindDialog({ client, types, networkCIDR, onCamera, onManual, onChanged, onClose }: Props) {
  const { t } = useTranslation(["connections", "common"]);
  const { busy, failure, run } = useStep<string>();
  const [found, setFound] = useState<HardwareCandidate[]>();
  const look = () => void run("look", async () => setFound(await discoverCurrentDeviceHardware(types, networkCIDR)));
  const begin = useEffectEvent(look);
  useEffect(() => begin(), []);
  const connect = (screen: HardwareCandidate) =>
    void run(screen.candidate_id, async () => {
      await switchScreen(client, screen.candidate_id, true);
      setFound((known) => known?.map((one) => (one === screen ? { ...one, connection_status: "connected" } : one)));
      onChanged();
    });
  const isLooking = busy === "look";
  return (
    <ThingDialog
      title={t("atHome.find.title")}
      isBusy={busy !== undefined && !isLooking}
      trouble={failure && t(failure.of === "look" ? "home.failed" : "home.notConnected")}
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
          {found.map((one) => (
            <li key={`${one.type} ${one.candidate_id}`} className="flex items-center gap-3 py-2.5">
              {one.type === "tv" ? (
                <Tv aria-hidden className="size-4 text-rest" strokeWidth={1.75} />
              ) : (
                <Cctv aria-hidden className="size-4 text-rest" strokeWidth={1.75} />
              )}
              <div className="min-w-0 flex-1">
                <p className="truncate text-small">
                  <bdi>{one.name}</bdi>
                </p>
                <p className="text-footnote text-tertiary">{one.setup?.host}</p>
              </div>
              {one.type === "tv" && one.connection_status === "connected" ? (
                <span className="flex items-center gap-1.5 text-footnote text-secondary">
                  <Check aria-hidden className="size-3.5 text-done" />
                  {t("atHome.connected")}
                </span>
              ) : (
                <Button
                  variant="outline"
                  size="sm"
                  busy={busy === one.candidate_id}
                  disabled={busy !== undefined || one.connection_status === "unavailable"}
                  aria-label={t("atHome.setUpNamed", { name: one.name })}
                  onClick={() => (one.type === "tv" ? connect(one) : onCamera(one))}
                >
                  {t(one.type === "tv" ? "atHome.connect" : "home.setUp")}
                </Button>
              )}
            </li>
          ))}
        </ul>
      )}
      {onManual && (
        <Button variant="ghost" size="sm" className="justify-self-start" onClick={onManual}>
          {t("atHome.find.manual")}
        </Button>
      )}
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
