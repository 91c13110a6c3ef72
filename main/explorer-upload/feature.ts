import { basename } from "node:path";
import type { MessageQuestion } from "#platform/services.ts";
import type { Page } from "#platform/shell.ts";
import { explorerUploadCalls } from "#shared/bridge/explorer-upload-calls.ts";
import { snMatches } from "#shared/device-serial.ts";
import { fillText, hostTexts } from "#shared/host-texts/host-texts.ts";
import type { ExplorerPayload, ExplorerSource, UploadContext } from "#shared/explorer-upload.ts";
import { buildFile } from "../application/build-folder.ts";
import { buildSettings } from "../build-settings.ts";
import type { Feature } from "../host.ts";
import { createSpawnRunner } from "../outside-programs/run-program.ts";
import { readExplorerSelection, validateExplorerUploadSourcePaths } from "./selection.ts";
import { EXPLORER_UPLOAD_ARGUMENT, registerWindowsExplorerUploadShellVerb } from "./shell-verb.ts";

/** A window that was closed has to load first, and its device may have to wake up. */
const PENDING_PAYLOAD_TTL_MS = 3 * 60_000;
/** Explorer starts the application once for each file of a choice, one soon after the other. */
const STARTS_OF_ONE_CHOICE_MS = 3000;
const NAMED = 3;

type Agreed = { payload: ExplorerPayload; owner: string | undefined; late: NodeJS.Timeout };

export function describeConfirmation(sources: readonly ExplorerSource[], locale: string): MessageQuestion {
  const count = sources.length;
  const names = sources.slice(0, NAMED).map(({ path }) => basename(path));
  const more = count > NAMED ? ` +${count - NAMED}` : "";
  const texts = hostTexts(locale).explorer;
  return {
    kind: "question",
    title: "Morvane",
    message: fillText(texts.question, { count }),
    ...(names.some(Boolean) && { detail: names.join("\n") + more }),
    buttons: [texts.upload, texts.cancel],
    preferred: 1,
    cancel: 1,
    cautious: true,
  };
}

/** The menu of Windows' Explorer sends what is selected there to the device. */
export const explorerUploads: Feature = ({ serve, shell, main, launches, account, log, locale, folder, given }) => {
  const run = createSpawnRunner();
  const { platform } = shell;
  let context: UploadContext | undefined;
  let readyPage: Page | undefined;
  /** What the user has agreed to send. It waits for a page that works with its device. */
  const agreed = new Set<Agreed>();
  const ownerNow = () => account.currentDesktopNotificationSession()?.ownerId;

  const deliver = () => {
    const window = main.current;
    if (!context || !window?.page || window.page !== readyPage) return;
    for (const one of agreed) {
      const { payload, owner, late } = one;
      agreed.delete(one);
      clearTimeout(late);
      // The user has gone on to another device or account, which gets nothing of it.
      if (!snMatches(payload.deviceSn, context.deviceSn) || owner !== ownerNow()) continue;
      given.give(
        window,
        payload.sources.map(({ path }) => path),
      );
      events.onPayload(payload, window);
    }
  };
  const giveUp = (one: Agreed, locale: string) => {
    agreed.delete(one);
    if ((ownerNow() ?? one.owner) !== one.owner) return;
    const { explorer, restart } = hostTexts(locale);
    void shell.dialogs.message({
      kind: "warning",
      title: "Morvane",
      message: explorer.late,
      buttons: [restart.confirm],
    });
  };
  const events = serve(explorerUploadCalls, {
    setReady: (isReady, { page, window }) => {
      if (window !== main.current) return;
      readyPage = isReady ? page : undefined;
      if (isReady) deliver();
      else context = undefined;
    },
    configure: (wanted, { window }) => {
      if (window !== main.current) return { configured: false };
      context = wanted ?? undefined;
      return { configured: true };
    },
  });

  const askAboutSelection = async (made: UploadContext): Promise<boolean> => {
    const owner = ownerNow();
    const selected = await readExplorerSelection(platform);
    const sources = await validateExplorerUploadSourcePaths(selected, platform);
    if (!sources.length || (context && !snMatches(context.deviceSn, made.deviceSn))) return false;
    const answer = await shell.dialogs.message(describeConfirmation(sources, made.locale));
    if (answer !== 0) return true;
    main.focus();
    const one: Agreed = {
      payload: { sources, deviceSn: made.deviceSn },
      owner,
      late: setTimeout(() => giveUp(one, made.locale), PENDING_PAYLOAD_TTL_MS).unref(),
    };
    agreed.add(one);
    deliver();
    return true;
  };
  let asking: Promise<boolean> | undefined;
  let lastStart = 0;
  launches.offer((launch) => {
    if (!launch.arguments.includes(EXPLORER_UPLOAD_ARGUMENT) || !context) return false;
    const now = performance.now();
    const isSameChoice = now - lastStart < STARTS_OF_ONE_CHOICE_MS;
    lastStart = now;
    if (asking && isSameChoice) return asking;
    const ours = askAboutSelection(context).finally(() => {
      if (asking === ours) asking = undefined;
    });
    asking = ours;
    return ours;
  });

  const [program = "", script = ""] = process.argv;
  registerWindowsExplorerUploadShellVerb({
    platform,
    locale,
    executablePath: program,
    appPath: script,
    packaged: buildSettings.packaged,
    // Else Node lends its own.
    iconPath: buildSettings.packaged ? program : buildFile("application.ico"),
    folder,
    run,
  }).catch((error: unknown) => log("warning", "[explorer-upload] Explorer's menu stays as it is", error));
};
