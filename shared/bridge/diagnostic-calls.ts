import { consentSnapshot, pageReport, reporter } from "../diagnostics/page-report.ts";
import {
  type PerformanceMetricsSnapshot,
  performanceReport,
  performanceSnapshot,
} from "../diagnostics/performance-report.ts";
import { anything, flag, nullable } from "../readers.ts";
import { everyWindow, group, mainWindow, oneWay, request, subscription } from "./kinds.ts";

const idle: PerformanceMetricsSnapshot = { active: false, epoch: null, revision: 0 };

/** How long things take, measured while reports may leave. */
export const performanceCalls = group("performanceMetrics", {
  get: request({ answers: performanceSnapshot, refused: idle, from: everyWindow }),
  onChanged: subscription({ gives: performanceSnapshot, to: everyWindow }),
  record: oneWay({ accepts: performanceReport, from: everyWindow }),
});

const off = { enabled: false, revision: 0 };

/** Reports of failures to the makers. They leave only while the user agrees; the main window says when. */
export const crashReportCalls = group("crashReports", {
  consent: request({ answers: consentSnapshot, refused: off, from: everyWindow }),
  setConsent: request({ accepts: [flag, nullable(reporter)], answers: consentSnapshot, from: mainWindow }),
  onConsentChanged: subscription({ gives: consentSnapshot, to: everyWindow }),
  /** The host wants to know whether the page still answers. */
  onAsked: subscription({ gives: anything, to: everyWindow }),
  answer: oneWay({ from: everyWindow }),
  report: oneWay({ accepts: pageReport, from: everyWindow }),
});
