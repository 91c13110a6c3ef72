import type { MenuItem } from "#platform/services.ts";
import { countText, fillText, type HostTexts, hostTexts } from "#shared/host-texts/host-texts.ts";
import {
  formatMeetingRecordingPresenceDuration,
  isMeetingRecordingPresenceActive,
  isMeetingRecordingPresenceBusy,
  type MeetingRecordingPresence,
} from "#shared/meeting-recording.ts";
import type { DesktopTraySnapshot, TrayOpenRequest, TraySession } from "#shared/tray.ts";

type TrayLabels = HostTexts["tray"];

/** Recent conversations that stand in the menu itself; the others are one level down. */
const TOP_RECENT = 5;

export type TransferCounts = { runningCount: number; failedCount: number };
export type RecordingActions = { togglePause: () => void; finish: () => void };
export type TrayRecording = { presence: MeetingRecordingPresence; actions: RecordingActions };

export type TrayState = {
  snapshot: DesktopTraySnapshot;
  transfers: TransferCounts;
  recording: TrayRecording | undefined;
};

export type TrayActions = {
  openWindow: () => void;
  openTarget: (target: TrayOpenRequest) => void;
  openTaskCenter: () => void;
  pauseTransfers: () => void;
};

export const separator: MenuItem = { kind: "separator" };
export const item = (label: string, onClick: () => void, enabled = true): MenuItem => ({
  kind: "item",
  label,
  enabled,
  onClick,
});
const line = (label: string): MenuItem => item(label, () => {}, false);

export const activeRecording = ({ recording }: TrayState): TrayRecording | undefined =>
  recording && isMeetingRecordingPresenceActive(recording.presence.phase) ? recording : undefined;

function recordingStatus({ phase }: MeetingRecordingPresence, labels: TrayLabels): string {
  if (isMeetingRecordingPresenceBusy(phase)) return labels.saving;
  return phase === "paused" ? labels.paused : labels.recording;
}

function recordingLines({ presence, actions }: TrayRecording, labels: TrayLabels, openWindow: () => void): MenuItem[] {
  const toggle = presence.phase === "paused" ? labels.resumeRecording : labels.pauseRecording;
  return [
    line(recordingStatus(presence, labels)),
    item(labels.showWindow, openWindow),
    ...(isMeetingRecordingPresenceBusy(presence.phase)
      ? []
      : [item(toggle, actions.togglePause), item(labels.finishRecording, actions.finish)]),
    separator,
  ];
}

function transferLines({ runningCount, failedCount }: TransferCounts, labels: TrayLabels, act: TrayActions) {
  const center =
    runningCount > 0
      ? fillText(labels.taskCenterRunning, { count: runningCount })
      : failedCount > 0
        ? fillText(labels.taskCenterFailed, { count: failedCount })
        : labels.taskCenter;
  return [
    separator,
    line(labels.transfers),
    item(center, act.openTaskCenter),
    item(labels.pauseAllTransfers, act.pauseTransfers, runningCount > 0),
  ];
}

/** What the user cares about while the window is hidden. */
export function taskContent(state: TrayState, act: TrayActions): MenuItem[] {
  const { running, recent, locale, signedIn } = state.snapshot;
  const labels = hostTexts(locale).tray;
  // With one agent its name would say nothing.
  const hasOneAgent = new Set([...running, ...recent].map(({ agentId }) => agentId)).size < 2;
  const open = ({ agentId, sessionId, title, agentName }: TraySession) =>
    item(hasOneAgent ? title : `${title} · ${agentName}`, () =>
      act.openTarget({ action: "session", agentId, sessionId }),
    );

  const rest = recent.slice(TOP_RECENT).map(open);
  const all = item(labels.openAllConversations, () => act.openTarget({ action: "more" }));
  const recording = activeRecording(state);
  return [
    ...(recording ? recordingLines(recording, labels, act.openWindow) : []),
    line(labels.running),
    ...(running.length ? running.map(open) : [line(labels.noRunningTasks)]),
    separator,
    line(labels.recent),
    ...(recent.length
      ? [
          ...recent.slice(0, TOP_RECENT).map(open),
          { kind: "menu" as const, label: labels.more, items: rest.length ? [...rest, separator, all] : [all] },
        ]
      : [line(labels.noRecentTasks)]),
    ...transferLines(state.transfers, labels, act),
    separator,
    item(labels.newTask, () => act.openTarget({ action: "new-task" }), signedIn),
  ];
}

export function trayTooltip(state: TrayState): string {
  const recording = activeRecording(state);
  const { snapshot, transfers } = state;
  const { locale } = snapshot;
  const labels = hostTexts(locale).tray;
  if (recording) {
    const { presence } = recording;
    const status = recordingStatus(presence, labels);
    const isBusy = isMeetingRecordingPresenceBusy(presence.phase);
    return isBusy ? status : `${status} ${formatMeetingRecordingPresenceDuration(presence.elapsedMs)}`;
  }
  if (snapshot.running.length) return countText(labels, "tipChats", snapshot.running.length, locale);
  if (transfers.runningCount) return countText(labels, "tipTransfers", transfers.runningCount, locale);
  return "Morvane Tolv";
}
