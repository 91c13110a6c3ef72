import { Download, Play, Trash2 } from "lucide-react";
import { useEffect, useEffectEvent, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { TryAgain } from "#src/components/ui/try-again.tsx";
import { uiLocale } from "#src/i18n/index.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { bringCameraFilm, filmDays, listCameraFilms } from "#src/services/hardware/camera-films.ts";
import type { CameraRecordingSegment } from "#src/services/local-server/domains/camera-recordings.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { offerDownload } from "#src/utils/offer-download.ts";
import { formatInstantInZone } from "#src/utils/schedule/zones.ts";
import { stepTrouble, useStep } from "./use-step.ts";

const PAGE = 20;

type Props = {
  client: LocalServerClient;
  camera: HardwareCamera;
  /** Changes with each recording that begins or ends. */
  round: string;
};

/** What a camera has recorded, day by day: to watch, to keep elsewhere, to delete. */
export function Films({ client, camera, round }: Props) {
  const { t } = useTranslation("connections");
  const [most, setMost] = useState(PAGE);
  const { value, hasFailed, refresh, retry } = useLoaded(`camera films ${client.deviceSn} ${camera.camera_id}`, () =>
    listCameraFilms(client, camera.camera_id, most),
  );
  const wanted = `${round} ${most}`;
  const asked = useRef(wanted);
  const lookAgain = useEffectEvent(() => void refresh());
  useEffect(() => {
    if (asked.current === wanted) return;
    asked.current = wanted;
    lookAgain();
  }, [wanted]);
  /** The one film that one wants to watch. */
  const [shown, setShown] = useState<string>();

  if (hasFailed) return <TryAgain text={t("atHome.films.unknown")} onRetry={retry} />;
  if (!value?.films.length) return null;
  return (
    <div className="grid gap-4">
      {filmDays(value.films).map(({ day, films }) => (
        <section key={day}>
          <h4 className="mb-1 text-footnote font-medium text-tertiary">
            {new Date(day).toLocaleDateString(uiLocale(), { weekday: "long", day: "numeric", month: "long" })}
          </h4>
          <ul className="divide-y divide-line">
            {films.map((film) => (
              <Film
                key={film.id}
                {...{ client, camera, film }}
                isShown={shown === film.id}
                onPlay={() => setShown(film.id)}
                onRemoved={refresh}
              />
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

type FilmProps = Omit<Props, "round"> & {
  film: CameraRecordingSegment;
  isShown: boolean;
  onPlay: () => void;
  onRemoved: () => Promise<void>;
};

/** One film. While it is brought, the others can be used. */
function Film({ client, camera: { camera_id: id, name }, film, isShown, onPlay, onRemoved }: FilmProps) {
  const { t } = useTranslation(["connections", "common"]);
  const confirm = useConfirm();
  const { busy, failure, run } = useStep<"play" | "save" | "remove">();
  const [bytes, setBytes] = useState<Blob>();
  // Only the one on show stays in memory: it may be as large as all the rest of the page.
  if (!isShown && bytes) setBytes(undefined);

  const play = () => {
    onPlay();
    void run("play", async (isCurrent) => {
      const found = await bringCameraFilm(client, film);
      if (isCurrent()) setBytes(found);
    });
  };
  const save = () =>
    void run("save", async () => {
      const found = await bringCameraFilm(client, film);
      // As the list has it, on this computer's clock.
      const time = formatInstantInZone(Date.parse(film.started_at)).replace(/[: ]/g, "-");
      if (!offerDownload(found, `${name} ${time}.mp4`)) throw new Error("the film couldn't be saved");
    });
  const remove = async () => {
    const title = t("atHome.films.removeThis", { time: timesOf(film) });
    if (!(await confirm({ title, confirmLabel: t("atHome.films.remove"), tone: "destructive" }))) return;
    await run("remove", async () => {
      try {
        await client.deleteHardwareCameraRecording(id, film.id);
      } finally {
        await onRemoved();
      }
    });
  };
  const actions = [
    ["play", Play, play],
    ["save", Download, save],
    ["remove", Trash2, () => void remove()],
  ] as const;
  return (
    <li className="py-1.5">
      <div className="flex items-center gap-1">
        <p className="min-w-0 flex-1 truncate text-small">
          {timesOf(film)}
          <span className="text-tertiary"> · {formatBytes(film.bytes)}</span>
        </p>
        {actions.map(([what, Icon, act]) => (
          <Button
            key={what}
            variant="ghost"
            size="toolbar-icon"
            busy={busy === what}
            disabled={busy !== undefined}
            aria-label={t("common:actionOn", { action: t(`atHome.films.${what}`), name: timesOf(film) })}
            onClick={act}
          >
            <Icon />
          </Button>
        ))}
      </div>
      {failure && (
        <p role="alert" className="text-footnote text-error">
          {stepTrouble(failure)}
        </p>
      )}
      {isShown && bytes && <Playing bytes={bytes} name={name} />}
    </li>
  );
}

function Playing({ bytes, name }: { bytes: Blob; name: string }) {
  const video = useRef<HTMLVideoElement>(null);
  useEffect(() => {
    const address = URL.createObjectURL(bytes);
    if (video.current) video.current.src = address;
    return () => URL.revokeObjectURL(address);
  }, [bytes]);
  return (
    // What a camera has recorded comes without subtitles.
    // oxlint-disable-next-line jsx-a11y/media-has-caption
    <video
      ref={video}
      controls
      autoPlay
      playsInline
      aria-label={name}
      className="mt-1.5 aspect-video w-full rounded-card bg-black"
    />
  );
}

const timesOf = ({ started_at, ended_at }: CameraRecordingSegment): string =>
  new Intl.DateTimeFormat(uiLocale(), { timeStyle: "short" }).formatRange(new Date(started_at), new Date(ended_at));
