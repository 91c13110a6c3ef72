import { useNavigate } from "@tanstack/react-router";
import { useLayoutEffect, useState } from "react";
import { NonmodalFloater } from "#src/components/ui/nonmodal-floater.tsx";
import { isOverlayOpen } from "#src/components/ui/overlay/overlay-stack.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { liveSound } from "#src/stores/meetings/recorder/live-sound.ts";
import { isRecordingActive, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { meetingRecordingPillPosition, PILL_HEIGHT, PILL_WIDTH, visibleRect } from "./pill-position.ts";
import { RecordingCapsule } from "./recording-capsule.tsx";
import { useDiscardRecording } from "./use-discard-recording.ts";

const LOOK_MS = 500;
/** Between the capsule and the first notice. */
const NOTICE_GAP = 12;
const levels = () => liveSound.levels;

function placeInPage() {
  const surface =
    // The settings lie over the page.
    document.querySelector("[data-settings-page] section") ??
    document.querySelector("main [data-module-surface] > *") ??
    document.querySelector("main") ??
    document.body;
  const headers = [...document.querySelectorAll("[data-desktop-module-header]")].flatMap((header) => {
    const rect = visibleRect(header);
    const parts = [...header.querySelectorAll("button, input, h1, a")];
    return rect ? [{ rect, controls: parts.flatMap((part) => visibleRect(part) ?? []) }] : [];
  });
  return meetingRecordingPillPosition(surface.getBoundingClientRect(), PILL_WIDTH, headers);
}

/** The recording, wherever the user is in the workspace. */
export function MeetingRecordingPill({
  isElsewhere,
}: {
  /** The small window above all programs shows it. */ isElsewhere: boolean;
}) {
  const { t } = useTranslation("meeting");
  const recorder = useMeetingRecorder();
  const { phase, elapsedMs, pillSuppressed, togglePause, finish, setRecordingPageDismissed } = recorder;
  const navigate = useNavigate();
  const discard = useDiscardRecording();
  const shown = isRecordingActive(recorder) && !pillSuppressed && !isElsewhere;
  const [place, setPlace] = useState<{ left: number; top: number }>();
  // A title that comes late moves what stands in a page's bar.
  useLayoutEffect(() => {
    if (!shown) return undefined;
    // A long title ends before it.
    const { documentElement: root } = document;
    root.toggleAttribute("data-capsule", true);
    const look = () =>
      setPlace((before) => {
        // A question hides the bar behind it, which is still there afterwards.
        if (before && isOverlayOpen()) return before;
        const now = placeInPage();
        return now.left === before?.left && now.top === before.top ? before : now;
      });
    look();
    const timer = setInterval(look, LOOK_MS);
    window.addEventListener("resize", look);
    return () => {
      clearInterval(timer);
      window.removeEventListener("resize", look);
      root.removeAttribute("data-capsule");
    };
  }, [shown]);
  const top = shown ? place?.top : undefined;
  useLayoutEffect(() => {
    if (top === undefined) return undefined;
    const { style } = document.documentElement;
    style.setProperty("--below-capsule", `${top + PILL_HEIGHT + NOTICE_GAP}px`);
    return () => void style.removeProperty("--below-capsule");
  }, [top]);
  if (!shown || phase === "idle" || phase === "error" || phase === "uploading") return null;
  const showPage = () => {
    setRecordingPageDismissed(false);
    void navigate({ to: "/workspace/meetings" });
  };
  return (
    <NonmodalFloater
      open
      placement="top-left"
      offsetX={place?.left}
      offsetY={place?.top}
      role="group"
      ariaLabel={t("recording")}
      contentClassName="-translate-x-1/2"
    >
      <RecordingCapsule
        phase={phase}
        elapsedMs={elapsedMs}
        levels={levels}
        className="border border-line shadow-float"
        onShow={showPage}
        onTogglePause={() => void togglePause()}
        onFinish={() => void finish()}
        onDiscard={discard}
      />
    </NonmodalFloater>
  );
}
