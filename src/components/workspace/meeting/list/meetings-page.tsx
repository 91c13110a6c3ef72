import { useNavigate, useSearch } from "@tanstack/react-router";
import { Mic, SearchX, Upload } from "lucide-react";
import { useDeferredValue, useEffect, useRef, useState } from "react";
import { Virtualizer } from "virtua";
import { useShallow } from "zustand/react/shallow";
import { snMatches } from "#shared/device-serial.ts";
import { cut } from "#shared/cut.ts";
import { useSettingsSearch } from "#src/components/profile/settings/use-settings-nav.ts";
import { Button } from "#src/components/ui/button.tsx";
import { DataUnavailableState, EmptyState } from "#src/components/ui/empty.tsx";
import { Skeleton } from "#src/components/ui/skeleton.tsx";
import { DesktopModuleHeader } from "#src/components/ui/window/desktop-module-header.tsx";
import { ModuleSearch } from "#src/components/ui/window/module-search.tsx";
import { ModuleFrame } from "#src/components/ui/window/module-frame.tsx";
import { useTranslation } from "#src/i18n/meeting.ts";
import { useExposure } from "#src/hooks/use-exposure.ts";
import { useFocusedRow } from "#src/hooks/use-marked-rows.tsx";
import { usePagePerformanceReady } from "#src/hooks/use-page-performance-ready.ts";
import { trackRecordEvent } from "#src/services/tracking/index.ts";
import { useConnectionStore, useLocalServerClient } from "#src/stores/connection/index.ts";
import { meetingList, useMeetingList } from "#src/stores/meetings/list/list.ts";
import { importSound } from "#src/stores/meetings/list/send-file.ts";
import { refreshRecordings } from "#src/stores/meetings/recorder/recordings.ts";
import { isRecordingActive, recorderActions, useMeetingRecorder } from "#src/stores/meetings/recorder/state.ts";
import { desktop } from "#src/utils/desktop.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { MeetingRecordingPage } from "../recording/recording-page.tsx";
import { MeetingDetailPage } from "../detail/meeting-detail-page.tsx";
import { LocalRecordingRow } from "./local-recording-row.tsx";
import { MeetingRecordRow } from "./meeting-record-row.tsx";
import { MeetingRecordButton } from "./record-button.tsx";
import { MeetingRecordingRow } from "./recording-row.tsx";
import { type ListRow, rowsOf } from "./rows.ts";

const SEARCH_AFTER_MS = 300;
const LONGEST_SEARCH = 200;
/** The next page is asked for before the user comes to the end. */
const AHEAD_PX = 1200;
const ROW_PX = 60;

const CONTROLS = "[data-meeting-controls]";
/** The field, or the button that opens it. */
const SEARCH = "[data-meeting-search] :is(input,button)";

/** The meetings, or the one that is being recorded. */
export function MeetingsPage() {
  const isActive = useMeetingRecorder(isRecordingActive);
  const isDismissed = useMeetingRecorder((recorder) => recorder.recordingPageDismissed);
  const { setPillSuppressed, setRecordingPageDismissed } = recorderActions();
  const { meetingId, sourceStart, sourceEnd } = useSearch({ from: "/workspace/meetings" });
  const showsRecording = isActive && !isDismissed && meetingId === undefined;
  // The settings cover this page, and the recording goes on.
  const isSeen = useSettingsSearch().settings === undefined;
  const isShownHere = showsRecording && isSeen;
  const hasNone = useMeetingList(({ meetings, isLoaded, hasFailed }) => !meetings.length && (isLoaded || hasFailed));
  useEffect(() => {
    setPillSuppressed(isShownHere);
    return () => setPillSuppressed(false);
  }, [isShownHere, setPillSuppressed]);
  return (
    // Whoever records by keyboard goes on where the other page has its main controls, never at a button that records.
    <div className="contents" data-focus-home={hasNone ? `${CONTROLS},${SEARCH}` : CONTROLS}>
      {showsRecording ? (
        <MeetingRecordingPage onBack={() => setRecordingPageDismissed(true)} />
      ) : meetingId !== undefined ? (
        <MeetingDetailPage key={meetingId} meetingId={meetingId} passage={{ start: sourceStart, end: sourceEnd }} />
      ) : (
        <ModuleFrame>
          <MeetingHeader />
          <MeetingList />
        </ModuleFrame>
      )}
    </div>
  );
}

function MeetingHeader() {
  const { t } = useTranslation("meeting");
  const [words, setWords] = useState(() => useMeetingList.getState().query);
  // The application keeps the file until the device is there.
  const canImport = useLocalServerClient() !== undefined || desktop()?.recordings?.selectAudio !== undefined;
  // Whoever has gone on to something else meanwhile stays there.
  const isThere = useIsThere();
  const navigate = useNavigate();
  const open = (meetingId: string) => isThere() && void navigate({ to: "/workspace/meetings", search: { meetingId } });
  useEffect(() => {
    const timer = setTimeout(() => void meetingList.search(words.trim()), SEARCH_AFTER_MS);
    return () => clearTimeout(timer);
  }, [words]);
  return (
    <DesktopModuleHeader
      start={<h1 className="truncate text-small font-semibold">{t("title")}</h1>}
      end={
        <>
          <div className="contents" data-meeting-search="">
            <ModuleSearch
              value={words}
              onValueChange={(text) => setWords(cut(text, LONGEST_SEARCH))}
              placeholder={t("search")}
            />
          </div>
          <span className="mx-1 h-4 w-px shrink-0 bg-line-strong max-md:hidden" aria-hidden />
          <Button variant="outline" size="toolbar" disabled={!canImport} onClick={() => importSound(undefined, open)}>
            <Upload />
            <span className="@max-[26rem]/module-header:sr-only">{t("import")}</span>
          </Button>
          <MeetingRecordButton />
        </>
      }
    />
  );
}

function MeetingList() {
  const { t } = useTranslation("meeting");
  const scroller = useRef<HTMLDivElement>(null);
  const [list, setList] = useState<HTMLElement | null>(null);
  const { meetings, isLoaded, isLoadingMore, hasFailed, query } = useMeetingList(
    useShallow((list) => ({
      meetings: list.meetings,
      isLoaded: list.isLoaded,
      isLoadingMore: list.isLoadingMore,
      hasFailed: list.hasFailed,
      query: list.query,
    })),
  );
  const recordings = useMeetingRecorder((recorder) => recorder.recoverable);
  const deviceSn = useConnectionStore(({ targetSn }) => targetSn ?? undefined);
  // It may be for another device than the one whose meetings these are.
  const active = useMeetingRecorder((recorder) => {
    const { activeRecording } = recorder;
    const isHere = deviceSn === undefined || snMatches(activeRecording?.deviceSn, deviceSn);
    return isRecordingActive(recorder) && isHere ? activeRecording : null;
  });
  useEffect(() => meetingList.watch(), []);
  useEffect(() => {
    void refreshRecordings();
    void meetingList.open(deviceSn);
  }, [deviceSn]);
  const known = rowsOf({ active, recordings: recordings ?? [], meetings, query });
  const rows = useDeferredValue(known);
  const focused = useFocusedRow(scroller, rows.length);
  // What was found stands at the top.
  const listed = useRef(query);
  useEffect(() => {
    if (listed.current !== query) scroller.current?.scrollTo(0, 0);
    listed.current = query;
  }, [query]);
  const goOn = () => {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = scroller.current ?? {};
    if (scrollHeight - scrollTop - clientHeight < AHEAD_PX) void meetingList.more();
  };
  // The first page may not fill a high window.
  useEffect(goOn, [meetings.length]);
  const isWaiting = !isLoaded && !hasFailed;
  usePagePerformanceReady("meeting", !isWaiting && !hasFailed, deviceSn);
  // Whoever has only seen that it loads hasn't seen the list.
  useExposure(isWaiting || hasFailed ? null : list, () =>
    trackRecordEvent("tolv_record_pageview", { entry: "recording_list", is_empty: rows.length === 0 }),
  );
  return (
    <div ref={scroller} className="scroll-body min-h-0 flex-1" onScroll={goOn}>
      <span ref={setList} />
      {rows.length === 0 ? (
        <NoRows isWaiting={isWaiting || known.length > 0} hasFailed={hasFailed} query={query} />
      ) : (
        <div className="mx-auto w-full max-w-180 pt-2 pb-8">
          <Virtualizer data={rows} itemSize={ROW_PX} scrollRef={scroller} {...focused}>
            {(row) => <Row key={row.key} row={row} />}
          </Virtualizer>
          {isWaiting && <MeetingListSkeleton />}
          {hasFailed && (
            <p className="flex items-center justify-center gap-2 py-4 text-footnote text-tertiary">
              {t("loadFailed")}
              <Button variant="link" size="auto" className="text-footnote" onClick={() => void meetingList.refresh()}>
                {t("tryAgain")}
              </Button>
            </p>
          )}
          {isLoadingMore && <MeetingListSkeleton />}
        </div>
      )}
    </div>
  );
}

function Row({ row }: { row: ListRow }) {
  switch (row.kind) {
    case "day":
      return (
        <h2 className="flex h-12 items-end gap-1.5 pb-2.5 text-footnote font-semibold">
          {row.date} <span className="font-normal text-tertiary">{row.weekday}</span>
        </h2>
      );
    case "recording":
      return <MeetingRecordingRow />;
    case "local":
      return <LocalRecordingRow recording={row.recording} />;
    case "meeting":
      return <MeetingRecordRow meeting={row.meeting} local={row.local} />;
  }
}

function NoRows({ isWaiting, hasFailed, query }: { isWaiting: boolean; hasFailed: boolean; query: string }) {
  const { t } = useTranslation("meeting");
  if (isWaiting) {
    return (
      <div className="mx-auto w-full max-w-3xl px-6 pt-14">
        <MeetingListSkeleton />
      </div>
    );
  }
  if (hasFailed) {
    return (
      <DataUnavailableState className="h-full" availability="failed" onAction={() => void meetingList.refresh()} />
    );
  }
  return query ? (
    <EmptyState icon={SearchX} title={t("nothingFound")} description={t("nothingFoundHint")} className="h-full" />
  ) : (
    <EmptyState
      icon={Mic}
      title={t("empty.title")}
      description={t(desktop()?.recordings?.start ? "empty.description" : "empty.inBrowser")}
      className="h-full"
    />
  );
}

const MeetingListSkeleton = () => (
  <div>
    {["w-2/5", "w-1/3", "w-1/2", "w-1/4"].map((width) => (
      <div key={width} className="flex h-15 items-center gap-3.5">
        <Skeleton className="size-9.5 rounded-[10px]" />
        <div className="flex-1">
          <Skeleton className={`h-3.5 ${width}`} />
          <Skeleton className="mt-2 h-3 w-20" />
        </div>
      </div>
    ))}
  </div>
);
