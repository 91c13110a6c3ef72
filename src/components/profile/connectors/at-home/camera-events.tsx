import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { FilePreview } from "#src/components/preview/file-preview.tsx";
import { CameraEvidenceWindow } from "#src/components/preview/kinds/camera/evidence-window.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { snMatches } from "#shared/device-serial.ts";
import { type CameraSemanticEvent, isCameraEvent } from "#src/services/hardware/camera-watches.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { stepTrouble, useStep } from "./use-step.ts";
import { momentText } from "#src/utils/moment-text.ts";

const FEEDBACK = ["matches", "false_alarm"] as const;
const timeOf = (value: unknown): number => (typeof value === "string" ? Date.parse(value) : Number.NaN);

type Props = { client: LocalServerClient; event: CameraSemanticEvent };

/** Whether the camera was right. The device learns from it. */
export function CameraEventFeedback({ client, event }: Props) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<(typeof FEEDBACK)[number]>();
  const [saved, setSaved] = useState<{ feedback: string; at: number }>();
  if (event["feedback_supported"] !== true) return null;
  const storedAt = timeOf(event["feedback_updated_at"]);
  const shown = saved && !(storedAt > saved.at) ? saved.feedback : event["feedback"];
  const give = (feedback: (typeof FEEDBACK)[number]) =>
    void run(feedback, async () => {
      const { camera_id, event_id } = event;
      const answer = await client.setHardwareCameraEventFeedback(camera_id, event_id, feedback);
      const at = timeOf(answer["feedback_updated_at"]);
      const isSame = answer["camera_id"] === camera_id && answer["event_id"] === event_id;
      if (!isSame || answer["feedback"] !== feedback || Number.isNaN(at)) throw new Error("camera_feedback_invalid");
      setSaved({ feedback, at });
    });
  return (
    <div className="flex flex-wrap items-center gap-2">
      {FEEDBACK.map((feedback) => (
        <Button
          key={feedback}
          variant={shown === feedback ? "secondary" : "outline"}
          size="sm"
          aria-pressed={shown === feedback}
          busy={busy === feedback}
          disabled={busy !== undefined}
          onClick={() => give(feedback)}
        >
          {t(`atHome.event.${feedback}`)}
        </Button>
      ))}
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {stepTrouble(failure)}
        </p>
      )}
    </div>
  );
}

/** The picture of what a camera noticed, as long as it is kept. */
export function CameraSemanticEvidence({ client, event, autoOpen = false }: Props & { autoOpen?: boolean }) {
  const { t } = useTranslation("connections");
  const { evidence_path: path, evidence_bytes: size } = event;
  const isExpired = !Number.isNaN(timeOf(event["evidence_expired_at"]));
  const isThere = typeof path === "string" && path !== "" && typeof size === "number" && size > 0 && !isExpired;
  const [isOpen, setOpen] = useState(autoOpen);
  return (
    <div className="grid gap-2">
      <CameraEvidenceWindow value={event["evidence_window"]} />
      {!isThere && (
        <p className="text-footnote text-secondary">{t(isExpired ? "atHome.event.expired" : "atHome.event.missing")}</p>
      )}
      <div className="flex flex-wrap items-center gap-2">
        {isThere && (
          <Button variant="outline" size="sm" onClick={() => setOpen(true)}>
            {t("atHome.event.show")}
          </Button>
        )}
        <CameraEventFeedback client={client} event={event} />
      </div>
      {isThere && (
        <FilePreview
          open={isOpen}
          path={path}
          filename={path.split("/").at(-1) || "camera.jpg"}
          size={size}
          client={client}
          onClose={() => setOpen(false)}
        />
      )}
    </div>
  );
}

/** What a camera noticed lately. */
export function CameraEvents({ client, cameraId }: { client: LocalServerClient; cameraId: string }) {
  const { t } = useTranslation("connections");
  const { value } = useLoaded(`camera events ${client.deviceSn} ${cameraId}`, () =>
    client.listHardwareCameraSemanticEvents(cameraId, { timeoutMs: 10_000 }),
  );
  const events = (value ?? []).filter(isCameraEvent);
  if (!events.length) return null;
  return (
    <section>
      <h4 className="mb-1 text-footnote font-medium text-tertiary">{t("atHome.event.title")}</h4>
      <ul className="divide-y divide-line">
        {events.map((event) => (
          <li key={event.event_id} className="grid gap-2 py-3">
            <EventWords event={event} />
            <CameraSemanticEvidence client={client} event={event} />
          </li>
        ))}
      </ul>
    </section>
  );
}

function EventWords({ event }: { event: CameraSemanticEvent }) {
  const { t } = useTranslation("connections");
  const at = timeOf(event["occurred_at"]);
  return (
    <p className="text-small text-primary">
      {typeof event["summary"] === "string" ? event["summary"] : t("atHome.event.noticed")}
      {!Number.isNaN(at) && <span className="text-tertiary"> · {momentText(at)}</span>}
    </p>
  );
}

type NotificationProps = { cameraId: string; cameraEventId: string; cameraDeviceSn: string };

/** Where a notice about a camera leads: to the picture itself. */
export function CameraNotificationEvidence({ cameraId, cameraEventId, cameraDeviceSn }: NotificationProps) {
  const { t } = useTranslation("connections");
  const current = useStandingLocalServerClient();
  const client = current && snMatches(current.deviceSn, cameraDeviceSn) ? current : undefined;
  const { value, hasFailed } = useLoaded(`camera event ${client?.deviceSn} ${cameraId} ${cameraEventId}`, async () => {
    const asked = { eventId: cameraEventId, timeoutMs: 10_000 };
    const events = client ? await client.listHardwareCameraSemanticEvents(cameraId, asked) : [];
    const isIt = (row: unknown) => isCameraEvent(row) && row.event_id === cameraEventId && row.camera_id === cameraId;
    return events.filter(isCameraEvent).find(isIt) ?? "gone";
  });
  if (!client || hasFailed || value === "gone")
    return (
      <p role="alert" className="mb-5 rounded-card bg-fill px-4 py-3 text-small">
        {t(client ? "atHome.event.gone" : "atHome.event.elsewhere")}
      </p>
    );
  if (!value) return null;
  return (
    <section className="mb-5 grid gap-2 rounded-card bg-fill px-4 py-3">
      <EventWords event={value} />
      <CameraSemanticEvidence key={`${cameraId} ${cameraEventId}`} client={client} event={value} autoOpen />
    </section>
  );
}
