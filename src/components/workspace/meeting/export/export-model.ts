import { t } from "#src/i18n/meeting.ts";
import type { Meeting } from "#src/services/local-server/domains/meeting-record.ts";
import { meetingExportBasename } from "#src/utils/meetings/export/file-names.ts";
import type { MeetingExportModel } from "#src/utils/meetings/export/model.ts";
import { buildMeetingTranscriptText, fmtTranscriptTime } from "#src/utils/meetings/export/transcript-text.ts";
import { formatMeetingPlaybackTime } from "#src/utils/meetings/playback-time.ts";
import { buildMeetingReportSections } from "#src/utils/meetings/transcript/read-report.ts";
import { EXPORT_TRANSCRIPT_LIMITS, parseMeetingTranscript } from "#src/utils/meetings/transcript/read-transcript.ts";
import { dateAndTime } from "../list/meeting-times.ts";

export type ExportContent = "report" | "transcript";

const nameless = (number: number) => t("meeting:speaker.nameless", { number });

const common = ({ title, created_at, duration_sec }: Meeting) => ({
  title: title || t("meeting:untitled"),
  metadata: {
    createdDate: dateAndTime(Date.parse(created_at)),
    duration: duration_sec ? formatMeetingPlaybackTime(duration_sec) : "",
  },
  footer: "Morvane Tolv",
  filenameBase: meetingExportBasename(title || t("meeting:untitled"), created_at),
});

function reportModel(meeting: Meeting): MeetingExportModel {
  const [first, ...others] = buildMeetingReportSections(meeting, nameless);
  const overview = first?.id === "overview" ? first : undefined;
  const sections = overview || !first ? others : [first, ...others];
  return {
    ...common(meeting),
    overview: {
      title: t("meeting:summary"),
      ...(overview?.title && { headline: overview.title }),
      body: overview?.items[0]?.detail ?? "",
    },
    sections: sections.map(({ id, items }) => ({
      id,
      title: id === "overview" ? "" : t(`meeting:reportSections.${id}`),
      ordered: false,
      items: items.map(({ title, detail, meta }) => ({ title, details: detail ? [detail] : [], meta })),
    })),
  };
}

function transcriptModel(meeting: Meeting): MeetingExportModel {
  const { segments, fallbackText } = parseMeetingTranscript(meeting, { limits: EXPORT_TRANSCRIPT_LIMITS, nameless });
  const withHours = meeting.duration_sec >= 3600;
  const items = segments.map(({ displayName, start, text }) => ({
    title: [displayName, fmtTranscriptTime(start, withHours)].filter(Boolean).join(" · "),
    details: [text],
  }));
  return {
    ...common(meeting),
    overview: { title: t("meeting:tabTranscript"), body: items.length ? "" : fallbackText },
    sections: items.length ? [{ id: "transcript", title: "", ordered: false, items }] : [],
  };
}

export const exportModel = (meeting: Meeting, content: ExportContent): MeetingExportModel =>
  content === "report" ? reportModel(meeting) : transcriptModel(meeting);

/** The transcript as a plain text has a form of its own: one line for each time that somebody speaks. */
export const transcriptText = (meeting: Meeting): string =>
  buildMeetingTranscriptText(meeting, {
    untitled: t("meeting:untitled"),
    nameless,
    line: (parts) => t("meeting:export.line", parts),
    speakerCount: (count) => t("meeting:export.speakers", { count }),
  }) ?? "";
