import { readFileSync } from "node:fs";
import type { MenuItem } from "#platform/services.ts";
import type { Log, Shell } from "#platform/shell.ts";
import type { ApplicationMenuAction } from "#shared/bridge/menu-calls.ts";
import { hostTexts } from "#shared/host-texts/host-texts.ts";
import { type DesktopTraySnapshot, emptyTraySnapshot, type TrayOpenRequest } from "#shared/tray.ts";
import { buildFile } from "../application/build-folder.ts";
import { buildSettings } from "../build-settings.ts";
import type { MainWindow } from "../windows/main-window.ts";
import { applicationCommandItems } from "./application-commands.ts";
import {
  activeRecording,
  item,
  separator,
  taskContent,
  type TransferCounts,
  type TrayActions,
  type TrayRecording,
  type TrayState,
  trayTooltip,
} from "./menu.ts";
import { stepPageZoom } from "./page-zoom.ts";

export type TrayOptions = { onOpenTaskCenter: () => void; onPauseTransfers: () => void; onQuit: () => void };

type Surroundings = {
  shell: Shell;
  main: MainWindow;
  locale: string;
  log: Log;
  /** Brings the window forward and has it show something. */
  onOpenRequest: (request: TrayOpenRequest) => void;
  onAction: (action: ApplicationMenuAction) => void;
  /** Only a development build offers it. */
  showTestNotification: (() => void) | undefined;
};

const icons = { usual: "trayTemplate.png", recording: "trayRecordingTemplate.png" };

/** The application's icon in the system's tray or menu bar, and on macOS its menu. */
export class DesktopTray {
  readonly #around: Surroundings;
  #options: TrayOptions | undefined;
  #state: TrayState;
  #items: MenuItem[] = [];
  #icon: Uint8Array | undefined;

  constructor(around: Surroundings) {
    this.#around = around;
    this.#state = {
      snapshot: emptyTraySnapshot(around.locale),
      transfers: { runningCount: 0, failedCount: 0 },
      recording: undefined,
    };
  }

  /** The language of the pages. */
  get locale(): string {
    return this.#state.snapshot.locale;
  }

  /** Called again, it replaces what the menu does. */
  register(options: TrayOptions): void {
    this.#options = options;
    if (!this.#icon) this.#loadIcon();
    this.#rebuild();
  }

  updateSnapshot(snapshot: DesktopTraySnapshot): void {
    this.#state = { ...this.#state, snapshot };
    this.#rebuild();
  }

  updateTransfers({ runningCount, failedCount }: TransferCounts): void {
    const before = this.#state.transfers;
    if (before.runningCount === runningCount && before.failedCount === failedCount) return;
    this.#state = { ...this.#state, transfers: { runningCount, failedCount } };
    this.#rebuild();
  }

  /** Comes once a second while recording, so only a change of phase makes a new menu. */
  updateRecording(recording: TrayRecording | undefined): void {
    const before = this.#state;
    this.#state = { ...before, recording };
    if (before.recording?.presence.phase === recording?.presence.phase) return this.#show();
    if (Boolean(activeRecording(before)) !== Boolean(activeRecording(this.#state))) this.#loadIcon();
    this.#rebuild();
  }

  #loadIcon(): void {
    const { shell, log } = this.#around;
    if (!shell.native.tray) return;
    const path = buildFile(activeRecording(this.#state) ? icons.recording : icons.usual);
    try {
      this.#icon = readFileSync(path);
    } catch (error) {
      log("error", "[tray] the icon is missing", error);
    }
  }

  #rebuild(): void {
    const { shell, main, onOpenRequest, onAction, showTestNotification } = this.#around;
    if (!this.#options) return;
    const { onOpenTaskCenter, onPauseTransfers, onQuit } = this.#options;
    const { locale, signedIn, applicationMenuReady } = this.#state.snapshot;
    const labels = hostTexts(locale).tray;
    const act: TrayActions = {
      openWindow: () => main.focus(),
      openTarget: onOpenRequest,
      openTaskCenter: onOpenTaskCenter,
      pauseTransfers: onPauseTransfers,
    };
    const tasks = taskContent(this.#state, act);
    const commands = applicationCommandItems(locale, shell.platform, {
      signedIn,
      rendererReady: applicationMenuReady,
      canUpdate: buildSettings.packaged && shell.native.updater !== undefined,
      onAction,
    });
    const quit = item(labels.quitMorvane, onQuit);
    this.#items = [
      ...tasks,
      separator,
      item(labels.openMorvane, act.openWindow),
      ...(shell.platform === "win32" ? [separator, ...commands] : []),
      ...(showTestNotification
        ? [
            {
              ...item(labels.testNotification, showTestNotification),
              accelerator: "CommandOrControl+Shift+N",
            } as MenuItem,
          ]
        : []),
      separator,
      quit,
    ];
    this.#show();
    const zoom = (direction: "in" | "out") => () => main.current && stepPageZoom(main.current, direction);
    shell.native.applicationMenu?.set([
      { kind: "menu", label: "Morvane Tolv", items: [...commands, separator, quit] },
      { kind: "menu", label: labels.tasks, items: tasks },
      {
        kind: "menu",
        label: labels.view,
        items: [
          { kind: "item", label: labels.zoomIn, accelerator: "Command+Plus", onClick: zoom("in") },
          { kind: "item", label: labels.zoomOut, accelerator: "Command+-", onClick: zoom("out") },
        ],
      },
    ]);
  }

  #show(): void {
    const { shell, main } = this.#around;
    if (!this.#icon || !this.#options) return;
    shell.native.tray?.show({
      icon: this.#icon,
      tooltip: trayTooltip(this.#state),
      items: this.#items,
      // On macOS a click opens the menu.
      ...(shell.platform !== "darwin" && { onClick: () => main.focus() }),
    });
  }
}
