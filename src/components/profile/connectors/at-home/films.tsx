import { Download, Play, Trash2 } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { uiLocale } from "#src/i18n/index.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { bringCameraFilm, filmDays, listCameraFilms } from "#src/services/hardware/camera-films.ts";
import type { CameraRecordingSegment } from "#src/services/local-server/domains/camera-recordings.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { offerDownload } from "#src/utils/offer-download.ts";
import { useStep } from "./use-step.ts";

const PAGE = 20;

type Props = {
  client: LocalServerClient;
  camera: HardwareCamera;
  /** Changes with each recording that begins or ends. */
  round: string;
};

/** What a camera has recorded, day by day: to watch, to keep elsewhere, to delete. */
export function Films({ client, camera: { camera_id: id, name }, round }: Props) {
  const { t } = useTranslation(["connections", "common"]);
  const confirm = useConfirm();
  const [most, setMost] = useState(PAGE);
  const { value, hasFailed, refresh, retry } = useLoaded(`camera films ${client.deviceSn} ${id}`, () =>
    listCameraFilms(client, id, most),
  );
  const wanted = `${round} ${most}`;
  const asked = useRef(wanted);
  const lookAgain = useEffectEvent(() => void refresh());
  useEffect(() => {
    if (asked.current === wanted) return;
    asked.current = wanted;
    lookAgain();
  }, [wanted]);
  const { busy, failure, run } = useStep<string>();
  const [shown, setShown] = useState<{ id: string; address: string }>();
  useEffect(() => () => (shown ? URL.revokeObjectURL(shown.address) : undefined), [shown]);

  const play = (film: CameraRecordingSegment) =>
    void run(`play ${film.id}`, async (isCurrent) => {
      const bytes = await bringCameraFilm(client, film);
      if (isCurrent()) setShown({ id: film.id, address: URL.createObjectURL(bytes) });
    });
  const save = (film: CameraRecordingSegment) =>
    void run(`save ${film.id}`, async () => {
      const bytes = await bringCameraFilm(client, film);
      const time = film.started_at.slice(0, 16).replace(/[:T]/g, "-");
      if (!offerDownload(bytes, `${name} ${time}.mp4`)) throw new Error("the film couldn't be saved");
    });
  const remove = async (film: CameraRecordingSegment) => {
    const title = t("atHome.films.removeThis", { time: timesOf(film) });
    if (!(await confirm({ title, confirmLabel: t("atHome.films.remove"), tone: "destructive" }))) return;
    await run(`remove ${film.id}`, async () => {
      try {
        await client.deleteHardwareCameraRecording(id, film.id);
      } finally {
        await refresh();
      }
    });
  };

  if (hasFailed)
    return (
      <p role="status" className="flex items-center gap-3 text-footnote text-secondary">
        {t("atHome.films.unknown")}
        <Button variant="outline" size="sm" onClick={retry}>
          {t("common:retry")}
        </Button>
      </p>
    );
  if (!value?.films.length) return null;
  return (
    <div className="grid gap-4">
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {t("atHome.trouble.step")}
        </p>
      )}
      {filmDays(value.films).map(({ day, films }) => (
        <section key={day}>
          <h4 className="mb-1 text-footnote font-medium text-tertiary">
            {new Date(day).toLocaleDateString(uiLocale(), { weekday: "long", day: "numeric", month: "long" })}
          </h4>
          <ul className="divide-y divide-line">
            {films.map((film) => (
              <li key={film.id} className="py-1.5">
                <div className="flex items-center gap-1">
                  <p className="min-w-0 flex-1 truncate text-small">
                    {timesOf(film)}
                    <span className="text-tertiary"> · {formatBytes(film.bytes)}</span>
                  </p>
                  {(
                    [
                      ["play", Play, play],
                      ["save", Download, save],
                      ["remove", Trash2, remove],
                    ] as const
                  ).map(([what, Icon, act]) => (
                    <Button
                      key={what}
                      variant="ghost"
                      size="toolbar-icon"
                      busy={busy === `${what} ${film.id}`}
                      disabled={busy !== undefined}
                      aria-label={t("common:actionOn", { action: t(`atHome.films.${what}`), name: timesOf(film) })}
                      onClick={() => void act(film)}
                    >
                      <Icon />
                    </Button>
                  ))}
                </div>
                {shown?.id === film.id && (
                  // What a camera has recorded comes without subtitles.
                  // oxlint-disable-next-line jsx-a11y/media-has-caption
                  <video
                    src={shown.address}
                    controls
                    autoPlay
                    playsInline
                    aria-label={name}
                    className="mt-1.5 aspect-video w-full rounded-card bg-black"
                  />
                )}
              </li>
            ))}
          </ul>
        </section>
      ))}
      {value.hasMore && (
        <Button variant="ghost" size="sm" className="justify-self-start" onClick={() => setMost(most + PAGE)}>
          {t("atHome.films.older")}
        </Button>
      )}
    </div>
  );
}

const timesOf = ({ started_at, ended_at }: CameraRecordingSegment): string =>
  new Intl.DateTimeFormat(uiLocale(), { timeStyle: "short" }).formatRange(new Date(started_at), new Date(ended_at));
