import { Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState } from "#src/components/ui/empty.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { observationOf } from "#src/services/hardware/camera-watches.ts";
import { cameraZonePolygonValid, type ZonePoint } from "#src/services/hardware/camera-zones.ts";
import type { CameraMonitoringPolicy, HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { ChoiceField } from "../own/form-fields.tsx";
import { stillOf } from "./live-view.tsx";
import { CameraRecordingRetention } from "./retention-choice.tsx";
import { useStep } from "./use-step.ts";
import { type Subject, SUBJECTS, useWatches } from "./use-watches.ts";
import { ZoneEditor } from "./zone-editor.tsx";
import { momentText } from "#src/utils/moment-text.ts";

type Props = { client: LocalServerClient; camera: HardwareCamera; agent: { id: string; name: string } | undefined };

/** What an agent watches for through a camera, and the place where that is said. */
export function Watches({ client, camera, agent }: Props) {
  const { t } = useTranslation("connections");
  const watches = useWatches(client, camera);
  const [isNew, setNew] = useState(false);
  const { policies, busy, failure } = watches;
  if (watches.hasFailed) return <DataUnavailableState availability="error" onAction={watches.retry} />;
  if (watches.isLoading) return <SkeletonText lines={3} />;
  return (
    <div className="grid gap-4">
      <p className="text-small text-secondary">{t("atHome.watch.about", { agent: agent?.name })}</p>
      {policies.length > 0 && (
        <ul className="divide-y divide-line">
          {policies.map((policy) => (
            <li key={policy.policy_id} data-watch={policy.policy_id} className="flex min-h-12 items-center gap-3 py-2">
              <div className="min-w-0 flex-1">
                <p className="truncate text-small text-primary">{watches.wordsOf(policy)}</p>
                <p className="text-footnote text-tertiary">
                  {t(policy["zone_calibration"] ? "atHome.watch.inPart" : "atHome.watch.everywhere")}
                </p>
                <CameraObservationStatus policy={policy} />
              </div>
              <Switch
                checked={policy.enabled}
                ariaLabel={watches.wordsOf(policy)}
                loading={busy === policy.policy_id}
                disabled={busy !== undefined || (!camera.enabled && !policy.enabled)}
                onCheckedChange={(enabled) => void watches.change(policy, enabled)}
              />
              <Button
                variant="ghost"
                size="toolbar-icon"
                disabled={busy !== undefined}
                aria-label={t("atHome.removeNamed", { name: watches.wordsOf(policy) })}
                onClick={() => void watches.remove(policy)}
              >
                <Trash2 />
              </Button>
            </li>
          ))}
        </ul>
      )}
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {t("atHome.watch.failed")}
        </p>
      )}
      {isNew && agent ? (
        <NewWatch
          client={client}
          camera={camera}
          isBusy={busy === "new"}
          onCancel={() => setNew(false)}
          onCreate={(wish) => void watches.create({ ...wish, agentId: agent.id }, () => setNew(false))}
        />
      ) : (
        agent && (
          <Button variant="outline" size="sm" className="justify-self-start" onClick={() => setNew(true)}>
            {t("atHome.watch.add")}
          </Button>
        )
      )}
    </div>
  );
}

/** When the device looks closely, or has done so. */
function CameraObservationStatus({ policy }: { policy: CameraMonitoringPolicy }) {
  const { t } = useTranslation("connections");
  const window = observationOf(policy);
  if (!window) return null;
  const { seconds, start, end, hasEnded } = window;
  return (
    <div className="text-footnote text-tertiary">
      {start !== undefined && end !== undefined ? (
        <p>{t("atHome.watch.window", { start: momentText(start), end: momentText(end) })}</p>
      ) : (
        !hasEnded && <p>{t("atHome.watch.pending", { count: seconds })}</p>
      )}
      {hasEnded && <p>{t("atHome.watch.ended")}</p>}
    </div>
  );
}

type Wish = Parameters<ReturnType<typeof useWatches>["create"]>[0];
type NewWatchProps = Omit<Props, "agent"> & {
  isBusy: boolean;
  onCancel: () => void;
  onCreate: (wish: Omit<Wish, "agentId">) => void;
};

function NewWatch({ client, camera, isBusy, onCancel, onCreate }: NewWatchProps) {
  const { t } = useTranslation(["connections", "common"]);
  const { busy, failure, run } = useStep<"picture">();
  const [subject, setSubject] = useState<Subject>("person");
  const [days, setDays] = useState(0);
  const [still, setStill] = useState<{ picture: string; revision: number }>();
  const [points, setPoints] = useState<ZonePoint[]>([]);
  const isUsable = points.length === 0 || cameraZonePolygonValid(points);
  // To try the camera out would also store it anew, and without its login.
  const look = () =>
    void run("picture", async () => {
      const known = (await client.listHardwareCameras()).find(({ camera_id }) => camera_id === camera.camera_id);
      const picture = await stillOf(client, camera.camera_id);
      setStill({ picture, revision: Number(known?.["source_revision"]) || 0 });
    });
  const zone =
    still && points.length > 0
      ? { source_revision: still.revision, polygon: points, reference_image: still.picture }
      : undefined;
  return (
    <div className="grid gap-4 rounded-card border border-line-strong p-4">
      <ChoiceField
        label={t("atHome.watch.what")}
        value={subject}
        options={SUBJECTS.map((value) => ({ value, label: t(`atHome.watch.subject.${value}`) }))}
        onChoose={setSubject}
      />
      {still ? (
        <ZoneEditor picture={still.picture} points={points} onChange={setPoints} />
      ) : (
        <Button variant="outline" size="sm" className="justify-self-start" busy={busy === "picture"} onClick={look}>
          {t("atHome.watch.draw")}
        </Button>
      )}
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {t("atHome.live.failed")}
        </p>
      )}
      <CameraRecordingRetention kind="monitoring" value={days} onChange={setDays} />
      <div className="flex justify-end gap-2">
        <Button variant="ghost" size="sm" disabled={isBusy} onClick={onCancel}>
          {t("common:cancel")}
        </Button>
        <Button
          size="sm"
          busy={isBusy}
          disabled={!isUsable || isBusy}
          onClick={() => onCreate({ subject, retentionDays: days, zone })}
        >
          {t("atHome.watch.begin")}
        </Button>
      </div>
    </div>
  );
}
