import { TriangleAlert } from "lucide-react";
import { uiLocale, useTranslation } from "#src/i18n/index.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { DevicePicture } from "../../device-picture.tsx";
import { useState } from "react";
import type { CameraEvent, CameraReport, CameraSheet } from "./camera-report.ts";

/** What a camera saw, each event with the pictures taken around it. */
export function CameraReportView({ report, client }: { report: CameraReport; client: LocalServerClient }) {
  const { t } = useTranslation();
  return (
    <div className="mx-auto max-w-170">
      <p className="text-footnote text-secondary">{t("preview.camera.events", { count: report.events.length })}</p>
      {!report.complete && (
        <p role="status" className="mt-2 flex items-center gap-2 text-footnote text-warning">
          <TriangleAlert className="size-4 shrink-0" strokeWidth={1.75} aria-hidden />
          {t("preview.camera.incomplete")}
        </p>
      )}
      <ol>
        {report.events.map((event) => (
          <Event key={event.id} event={event} client={client} />
        ))}
      </ol>
    </div>
  );
}

const timeText = (text: string, options: Intl.DateTimeFormatOptions) =>
  new Date(text).toLocaleString(uiLocale(), options);

const Event = ({ event: { at, sheets }, client }: { event: CameraEvent; client: LocalServerClient }) => (
  <li className="mt-6">
    <h3 className="text-small font-medium">{timeText(at, { dateStyle: "medium", timeStyle: "medium" })}</h3>
    {sheets.map((sheet) => (
      <ContactSheet key={sheet.path} sheet={sheet} client={client} />
    ))}
  </li>
);

function ContactSheet({ sheet, client }: { sheet: CameraSheet; client: LocalServerClient }) {
  const { t } = useTranslation();
  const [isBroken, setBroken] = useState(false);
  const times = sheet.frameTimes.map((time) => timeText(time, { timeStyle: "medium" }));
  return (
    <figure className="mt-2">
      {isBroken ? (
        <p className="rounded-control bg-fill px-4 py-6 text-footnote text-secondary">{t("preview.cantLoadImage")}</p>
      ) : (
        <DevicePicture
          src={client.getViewUrl(sheet.path)}
          client={client}
          fit="contain"
          loading="lazy"
          className="min-h-40 w-full rounded-control bg-fill object-contain"
          onError={() => setBroken(true)}
        />
      )}
      <figcaption className="mt-1 text-caption text-tertiary tabular-nums">{times.join(" · ")}</figcaption>
    </figure>
  );
}
