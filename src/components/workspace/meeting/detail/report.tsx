import { type ReactNode, useMemo } from "react";
import { cut } from "#shared/cut.ts";
import { useTranslation } from "#src/i18n/meeting.ts";
import { type Meeting, SUMMARY_NAMES } from "#src/services/local-server/domains/meeting-record.ts";
import { readCutJson } from "#src/utils/meetings/transcript/meeting-texts.ts";
import {
  buildMeetingReportSections,
  type MeetingReportItem,
  type MeetingReportSection,
} from "#src/utils/meetings/transcript/read-report.ts";

const MOST_CHARS = 200_000;

export function useReportSections(meeting: Meeting): MeetingReportSection[] {
  const { t } = useTranslation("meeting");
  const { segments_json, speaker_names, summary_per_speaker_json, summary_overall, report_json } = meeting;
  return useMemo(
    () =>
      buildMeetingReportSections(
        { segments_json, speaker_names, summary_per_speaker_json, summary_overall, report_json },
        (number) => t("speaker.nameless", { number }),
      ),
    [segments_json, speaker_names, summary_per_speaker_json, summary_overall, report_json, t],
  );
}

/** What the device makes of the meeting. */
export function MeetingReport({ meeting, empty }: { meeting: Meeting; empty: ReactNode }) {
  const { t } = useTranslation("meeting");
  const sections = useReportSections(meeting);
  const { report_json } = meeting;
  const isCut = useMemo(() => readCutJson(report_json ?? "").isCut, [report_json]);
  if (!sections.length) return empty;
  return (
    <div className="mx-auto max-w-155 px-6 pt-5 pb-10 [overflow-wrap:anywhere]">
      {sections.map(({ id, title, items }) =>
        id === "overview" ? (
          <section key={id}>
            <Heading>{t("summary")}</Heading>
            {title && <p className="mt-1 text-page font-semibold text-balance">{title}</p>}
            <p className="mt-2 text-body whitespace-pre-wrap">{cut(items[0]?.detail ?? "", MOST_CHARS)}</p>
          </section>
        ) : (
          <section key={id} className="mt-7">
            <Heading>{t(`reportSections.${id}`)}</Heading>
            <ul className="mt-1.5">
              {items.map((item, at) => (
                <ReportRow key={at} item={item} isTask={id === "action_items"} />
              ))}
            </ul>
          </section>
        ),
      )}
      {(meeting.summary_name_state === SUMMARY_NAMES.old || meeting.summary_name_state === SUMMARY_NAMES.renewing) && (
        <p role="status" className="mt-7 text-footnote text-tertiary">
          {t(meeting.summary_name_state === SUMMARY_NAMES.old ? "report.oldNames" : "report.newNames")}
        </p>
      )}
      {isCut && <p className="mt-7 text-footnote text-tertiary">{t("report.cut")}</p>}
    </div>
  );
}

const Heading = ({ children }: { children: ReactNode }) => (
  <h2 className="text-footnote font-medium text-secondary">{children}</h2>
);

/** Whose task it is stands at its end; everything else explains itself below. */
function ReportRow({ item: { title, detail, meta }, isTask }: { item: MeetingReportItem; isTask: boolean }) {
  const aside = isTask ? [detail, meta].filter(Boolean).join(" · ") : meta;
  return (
    <li className="relative flex items-baseline justify-between gap-4 py-[3px] pl-5 text-body before:absolute before:top-[13px] before:left-1 before:size-1 before:bg-rest">
      <div className="min-w-0">
        {title}
        {!isTask && detail && <p className="text-footnote whitespace-pre-wrap text-secondary">{detail}</p>}
      </div>
      {aside && <span className="max-w-2/5 shrink-0 text-right text-footnote text-secondary">{aside}</span>}
    </li>
  );
}
