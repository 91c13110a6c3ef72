import {
  ChevronLeft,
  ChevronRight,
  Heart,
  Info,
  type LucideIcon,
  Maximize,
  RotateCw,
  ScanText,
  Trash2,
  Users,
  ZoomIn,
  ZoomOut,
} from "lucide-react";
import { type ReactNode, useCallback, useEffect, useEffectEvent, useRef, useState } from "react";
import type { MediaItem } from "#shared/media-item.ts";
import { DownloadButton } from "#src/components/preview/download-button.tsx";
import { AudioPreview, VideoPreview } from "#src/components/preview/kinds/player-previews.tsx";
import { UnsupportedPreview } from "#src/components/preview/unsupported-preview.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { IconTooltipButton } from "#src/components/ui/icon-tooltip.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { runStreamDelete } from "#src/stores/device-files/deletion.ts";
import { useVisualTools } from "#src/stores/photos/visual-tools.ts";
import { isComposing } from "#src/utils/composing.ts";
import { momentText } from "#src/utils/moment-text.ts";
import { Filmstrip } from "./filmstrip.tsx";
import { MediaInfoPanel } from "./info/media-info-panel.tsx";
import { mediaKindOf } from "./media-kind.ts";
import type { MediaSequence } from "./media-sequence.ts";
import { type ImageOcrResult } from "./ocr-blocks.ts";
import { OcrLayer } from "./ocr-layer.tsx";
import { PreviewMore } from "./preview-more.tsx";
import {
  clampPan,
  clampPhotoScale,
  personFocusLayout,
  photoPreviewGeometry,
  type Size,
  validPersonBoxes,
} from "./photo-geometry.ts";
import { usePlace } from "./use-place.ts";
import { FITTED, PhotoStage, type PhotoView } from "./photo-stage.tsx";

/** The marks that the user gives, kept by whoever has the list. */
export type FavoriteMarks = {
  isFavorite: (item: MediaItem) => boolean;
  set: (item: MediaItem, isFavorite: boolean) => Promise<void>;
};

export type MediaPreviewProps = {
  client: LocalServerClient;
  sequence: MediaSequence;
  initialPlace: number;
  favorites?: FavoriteMarks | undefined;
  canDelete?: boolean | undefined;
  /** Its pictures belong to the user, who puts them into albums and folders. */
  canOrganize?: boolean | undefined;
  onDeleted?: ((path: string) => void) | undefined;
  onClose: () => void;
  /** The item in view. */
  onItem?: (item: MediaItem | undefined) => void;
  /** The buttons that close the view or its window. */
  closing: ReactNode;
  /** It fills a window of its own, which its bar moves. */
  isWindow?: boolean;
};

const ZOOM_STEP = 1.5;
const MOVE_PX = 80;

/** One item of a list, as large as there is room, with its neighbours below it. */
export function MediaPreview(props: MediaPreviewProps) {
  const { client, sequence, initialPlace, favorites, canDelete, onDeleted, onClose, onItem, closing, isWindow } = props;
  const hasVisualTools = useVisualTools(client);
  const { t } = useTranslation("content");
  const { t: common } = useTranslation();
  const confirm = useConfirm();
  const { place, item, step, goTo, remove } = usePlace(sequence, initialPlace, onClose);
  const path = item?.path ?? "";
  const kind = item && mediaKindOf(item);
  const [turned, setTurned] = useState<{ path: string; view: PhotoView }>({ path, view: FITTED });
  const view = turned.path === path ? turned.view : FITTED;
  const setView = (next: PhotoView) => setTurned({ path, view: next });
  // Kept only: as a state it would have all of this drawn twice for each picture.
  const [sizes] = useState<{ natural?: Size; viewport?: Size }>({});
  const [showsDetails, showDetails] = useState(false);
  const loadOcr = useCallback((image: string) => client.getImageOcr(image) as Promise<ImageOcrResult>, [client]);
  const text = usePhotoText(path, loadOcr);
  const root = useRef<HTMLDivElement>(null);

  const tellItem = useEffectEvent(() => onItem?.(item));
  useEffect(() => {
    if (path) tellItem();
  }, [path]);
  useEffect(() => root.current?.focus({ preventScroll: true }), []);

  const zoom = (factor: number) => {
    const scale = clampPhotoScale(view.scale * factor);
    const grown = scale / view.scale;
    setView(scale === 1 ? { ...view, scale, x: 0, y: 0 } : { ...view, scale, x: view.x * grown, y: view.y * grown });
  };
  /** False if nothing is out of view to these sides, or no more of it. A key that is held down stops there. */
  const move = (x: number, y: number, isHeld = false): boolean => {
    const { natural, viewport } = sizes;
    if (view.scale === 1 || !viewport || !root.current?.querySelector("[data-photo-stage]")) return false;
    const size = photoPreviewGeometry(natural, viewport, view.rotation, view.scale);
    if (!size || (x ? size.width <= viewport.width : size.height <= viewport.height)) return false;
    // Since it was made smaller it may stand at its edge.
    const from = clampPan(view, size, viewport);
    const to = clampPan({ x: from.x + x, y: from.y + y }, size, viewport);
    if (to.x === from.x && to.y === from.y) return isHeld;
    setView({ ...view, ...to });
    return true;
  };
  const showPeople = () => {
    const { natural, viewport } = sizes;
    const focus = natural && viewport && personFocusLayout(item?.personBoxes, natural, viewport);
    if (focus) setView({ ...FITTED, scale: focus.scale, x: focus.x, y: focus.y });
  };
  const deleteItem = async () => {
    if (!item || !canDelete) return;
    const question = {
      title: t("mediaPreview.deleteTitle", { name: item.filename }),
      description: t("mediaPreview.deleteNote"),
      confirmLabel: t("mediaPreview.delete"),
      cancelLabel: t("mediaPreview.keep"),
      tone: "destructive" as const,
    };
    if (!(await confirm(question))) return;
    const outcome = await runStreamDelete(client, [item.path]);
    if (outcome.status !== "success" || outcome.result.deleted_files === 0) return;
    remove(item.path);
    onDeleted?.(item.path);
  };

  const isFavorite = item && favorites?.isFavorite(item);
  /** Only pictures and films can be favourites. */
  const canMark = favorites !== undefined && (kind === "image" || kind === "video");
  const mark = () => {
    if (!item || !canMark) return;
    favorites
      .set(item, !isFavorite)
      .catch((cause: unknown) => notify.error(changeFailureText(cause, t("mediaPreview.favoriteFailed")), { cause }));
  };

  const onKeyDown = (event: React.KeyboardEvent) => {
    if (isComposing(event.nativeEvent) || event.ctrlKey || event.metaKey || event.altKey) return;
    // Dialogs that are opened here hear their own keys.
    if (!event.currentTarget.contains(event.target as Node)) return;
    // A player moves within its own film, and leaves the full screen by itself.
    if (event.target instanceof HTMLMediaElement && (event.key !== "Escape" || document.fullscreenElement)) return;
    const acts: Record<string, (() => void) | undefined> = {
      ArrowLeft: () => move(MOVE_PX, 0, event.repeat) || step(-1),
      ArrowRight: () => move(-MOVE_PX, 0, event.repeat) || step(1),
      Home: () => goTo(0),
      End: () => goTo(sequence.total - 1),
      Delete: () => void deleteItem(),
      i: () => showDetails(!showsDetails),
      f: mark,
      ...(isWindow && { Escape: onClose }),
      // The details scroll by them.
      ...(view.scale > 1 &&
        !(event.target as Element).closest("aside") && {
          ArrowUp: () => void move(0, MOVE_PX),
          ArrowDown: () => void move(0, -MOVE_PX),
        }),
      ...(kind === "image" && {
        "+": () => zoom(ZOOM_STEP),
        "=": () => zoom(ZOOM_STEP),
        "-": () => zoom(1 / ZOOM_STEP),
        "0": () => setView(FITTED),
        r: () => setView({ ...FITTED, rotation: (view.rotation + 90) % 360 }),
      }),
    };
    // Also while the capitals are locked.
    const act = acts[event.key.length === 1 ? event.key.toLowerCase() : event.key];
    if (!act) return;
    event.preventDefault();
    act();
  };

  const hasPeople = validPersonBoxes(item?.personBoxes).length > 0;
  // Above a page it isn't the page's main part.
  const [Stage, Heading] = isWindow ? (["main", "h1"] as const) : (["div", "h2"] as const);
  const line = <span aria-hidden className="mx-2 h-5 w-px bg-line-strong @max-2xl:hidden" />;
  return (
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions -- the keys of all that stands in it
    <section
      ref={root}
      aria-label={item?.filename}
      tabIndex={-1}
      className="dark @container relative flex h-full min-h-0 bg-canvas text-primary outline-none select-none"
      onKeyDown={onKeyDown}
    >
      <div className="flex min-w-0 flex-1 flex-col">
        <header
          className={cn(
            "flex min-h-14 shrink-0 flex-wrap items-center gap-x-1 pr-3 pl-6 @max-2xl:pb-1 @max-2xl:pl-3",
            isWindow && "window-drag",
          )}
        >
          <Heading className="min-w-0 flex-1 truncate text-small leading-14 font-semibold" title={item?.filename}>
            {item?.filename}
            {item && <TakenAt item={item} />}
          </Heading>
          {/* A narrow window has a line of its own for them, and fingers to zoom. */}
          <div
            data-titlebar-control=""
            className="flex items-center gap-1 @max-2xl:order-1 @max-2xl:w-full @max-2xl:justify-around"
          >
            {kind === "image" && (
              <>
                <Tool
                  className="@max-2xl:hidden"
                  label={t("mediaPreview.zoomOut")}
                  icon={ZoomOut}
                  disabled={view.scale === 1}
                  onClick={() => zoom(1 / ZOOM_STEP)}
                />
                <Tool
                  className="@max-2xl:hidden"
                  label={t("mediaPreview.zoomIn")}
                  icon={ZoomIn}
                  onClick={() => zoom(ZOOM_STEP)}
                />
                {view.scale > 1 && (
                  <Tool label={t("mediaPreview.fit")} icon={Maximize} onClick={() => setView(FITTED)} />
                )}
                {hasPeople && <Tool label={t("mediaPreview.people")} icon={Users} onClick={showPeople} />}
                <Tool
                  label={t("mediaPreview.rotate")}
                  icon={RotateCw}
                  onClick={() => setView({ ...FITTED, rotation: (view.rotation + 90) % 360 })}
                />
                {line}
                {hasVisualTools && (
                  <Tool label={t("mediaPreview.text")} icon={ScanText} active={text.isOpen} onClick={text.toggle} />
                )}
              </>
            )}
            {canMark && (
              <Tool
                label={t("mediaPreview.favorite")}
                icon={Heart}
                active={isFavorite === true}
                isFilled
                onClick={mark}
              />
            )}
            <Tool
              label={t("mediaPreview.details")}
              icon={Info}
              active={showsDetails}
              onClick={() => showDetails(!showsDetails)}
            />
            {item && <DownloadButton key={item.path} client={client} path={item.path} filename={item.filename} />}
            {item && props.canOrganize && kind !== "audio" && kind !== "file" && (
              <PreviewMore
                key={`more ${path}`}
                client={client}
                item={item}
                canSearch={hasVisualTools && kind === "image"}
                onMoved={() => {
                  remove(item.path);
                  onDeleted?.(item.path);
                }}
              />
            )}
            {canDelete && (
              <Tool label={t("mediaPreview.delete")} icon={Trash2} isDestructive onClick={() => void deleteItem()} />
            )}
          </div>
          {/* Most systems draw a window's buttons themselves, and then nothing has to be set apart. */}
          <div data-titlebar-control="" className="flex items-center gap-1 has-[>:only-child]:hidden">
            {line}
            {closing}
          </div>
        </header>
        <Stage className="relative min-h-0 flex-1 px-12 pb-2 @max-2xl:px-0">
          {item && kind === "image" && (
            <PhotoStage
              key={path}
              client={client}
              item={item}
              neighbours={[sequence.item(place + 1), sequence.item(place - 1)]}
              room={sizes.viewport}
              view={view}
              onView={setView}
              onSize={(size) => Object.assign(sizes, size)}
              onStep={step}
            >
              {(fitted) => text.isOpen && <OcrLayer lines={text.lines} size={fitted} />}
            </PhotoStage>
          )}
          {item && kind !== "image" && <Played key={path} client={client} item={item} />}
          {text.isOpen && text.note && (
            <p
              role="status"
              className="absolute bottom-4 left-1/2 -translate-x-1/2 rounded-control bg-shade-photo px-3 py-1.5 text-footnote text-over-photo"
            >
              {t(text.note)}
              {text.retry && (
                <button type="button" className="ml-3 cursor-pointer font-medium underline" onClick={text.retry}>
                  {common("retry")}
                </button>
              )}
            </p>
          )}
          <SwitchHotZone
            side="prev"
            visible={place > 0 && !text.isOpen}
            isVideo={kind === "video"}
            onClick={() => step(-1)}
          />
          <SwitchHotZone
            side="next"
            visible={place < sequence.total - 1 && !text.isOpen}
            isVideo={kind === "video"}
            onClick={() => step(1)}
          />
        </Stage>
        {sequence.total > 1 && <Filmstrip client={client} sequence={sequence} place={place} onSelect={goTo} />}
      </div>
      {showsDetails && item && (
        <div className="flex max-h-full @max-4xl:absolute @max-4xl:inset-y-0 @max-4xl:right-0 @max-4xl:top-14 @max-4xl:shadow-float @max-2xl:top-24">
          <MediaInfoPanel client={client} item={item} loadImageOcr={loadOcr} onContextOpened={onClose} />
        </div>
      )}
    </section>
  );
}

function Played({ client, item }: { client: LocalServerClient; item: MediaItem }) {
  const file = {
    client,
    path: item.path,
    filename: item.filename,
    size: item.size,
    fileType: item.file_type,
    uniKey: item.uni_key,
  };
  const kind = mediaKindOf(item);
  if (kind === "video") return <VideoPreview {...file} />;
  return kind === "audio" ? <AudioPreview {...file} /> : <UnsupportedPreview {...file} />;
}

function TakenAt({ item: { taken_at, created_at } }: { item: MediaItem }) {
  const seconds = taken_at || created_at;
  if (!(seconds > 0)) return null;
  return <span className="ml-2.5 text-footnote font-normal text-tertiary">{momentText(seconds * 1000)}</span>;
}

type ToolProps = {
  label: string;
  icon: LucideIcon;
  active?: boolean;
  disabled?: boolean;
  isFilled?: boolean;
  isDestructive?: boolean;
  className?: string;
  onClick: () => void;
};

const Tool = ({
  label,
  icon: Icon,
  active,
  disabled = false,
  isFilled,
  isDestructive,
  className,
  onClick,
}: ToolProps) => (
  <IconTooltipButton
    label={label}
    aria-pressed={active}
    aria-disabled={disabled}
    className={cn(
      "grid size-9 cursor-pointer place-items-center rounded-control text-secondary hover:bg-fill hover:text-primary aria-disabled:cursor-not-allowed aria-disabled:opacity-35 aria-pressed:bg-fill aria-pressed:text-primary",
      isDestructive && "hover:text-error",
      className,
    )}
    onClick={disabled ? undefined : onClick}
  >
    <Icon className={cn("size-4.5", isFilled && active && "fill-current")} strokeWidth={1.75} aria-hidden />
  </IconTooltipButton>
);

type HotZoneProps = { side: "prev" | "next"; visible: boolean; isVideo: boolean; onClick: () => void };

/** Shows its button under the pointer only. Below a film, the player's own controls stay free. */
function SwitchHotZone({ side, visible, isVideo, onClick }: HotZoneProps) {
  const { t } = useTranslation("content");
  if (!visible) return null;
  const Icon = side === "prev" ? ChevronLeft : ChevronRight;
  return (
    <div
      className={cn(
        "group absolute top-0 w-24",
        side === "prev" ? "left-0" : "right-0",
        // Over a photo a finger swipes.
        isVideo ? "bottom-24" : "bottom-0 touch:hidden",
      )}
    >
      <IconTooltipButton
        label={t(`mediaPreview.${side}`)}
        className={cn(
          "absolute top-1/2 grid size-10 -translate-y-1/2 cursor-pointer place-items-center rounded-full bg-elevated shown-near shadow-float transition-opacity group-hover:opacity-100 focus-visible:opacity-100",
          side === "prev" ? "left-5" : "right-5",
        )}
        onClick={onClick}
      >
        <Icon className="size-5" strokeWidth={1.75} aria-hidden />
      </IconTooltipButton>
    </div>
  );
}

type TextState = { path: string; request: object; result?: ImageOcrResult; hasFailed?: boolean };

/** The layer with the words of a photo. It belongs to one photo, and closed it stays closed. */
function usePhotoText(path: string, load: (path: string) => Promise<ImageOcrResult>) {
  const [state, setState] = useState<TextState>();
  const own = state?.path === path ? state : undefined;
  const read = () => {
    const request = {};
    setState({ path, request });
    const settle = (change: Partial<TextState>) =>
      setState((now) => (now?.request === request ? { ...now, ...change } : now));
    load(path).then(
      (result) => settle({ result }),
      () => settle({ hasFailed: true }),
    );
  };
  const lines = own?.result?.lines ?? [];
  const noteOf = (result: ImageOcrResult) => {
    if (lines.length) return undefined;
    // Without a time the device hasn't looked yet.
    return result.found || result.ocr_at ? ("mediaPreview.noText" as const) : ("mediaInfo.textPending" as const);
  };
  const waiting = own?.hasFailed ? ("mediaPreview.textFailed" as const) : ("mediaPreview.readingText" as const);
  const note = own?.result ? noteOf(own.result) : waiting;
  return {
    isOpen: own !== undefined,
    lines,
    note,
    toggle: () => (own ? setState(undefined) : read()),
    retry: own?.hasFailed ? read : undefined,
  };
}
