import type { ExportReason } from "#src/utils/meetings/export/model.ts";

export class MeetingExportError extends Error {
  readonly code: "canceled" | "render_failed" | "budget_exceeded";
  /** Of what there would have been too much. */
  readonly reason: ExportReason | undefined;

  constructor(code: MeetingExportError["code"], reason?: ExportReason, cause?: unknown) {
    super(reason ?? code, { cause });
    this.code = code;
    this.reason = reason;
  }
}
