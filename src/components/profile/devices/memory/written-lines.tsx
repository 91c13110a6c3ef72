import type { CaptureLine } from "#shared/memory/capture.ts";
import type { PortableMemorySnapshot, SilentApp } from "#shared/memory/snapshot.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { uiLocale, useTranslation } from "#src/i18n/memory.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { copyTextToClipboard } from "#src/utils/clipboard.ts";
import { desktop } from "#src/utils/desktop.ts";
import { asksForRights } from "./enable/permission-rows.tsx";
import { Half } from "./half.tsx";

const LINES = [
  "keyboard",
  "windowText",
  "clipboard",
  "screenOcr",
  "clipboardImageOcr",
] as const satisfies readonly CaptureLine[];
/** They come and go while the user works, and are meant to. */
const PASSING = ["disabled", "paused", "secure-input-active", "foreground-blocked"] as const;
type Passing = (typeof PASSING)[number];
/** Where the system asks, the user may give these later, outside of this application. What is to be noted then has to be said, and ended, here. */
const GIVEN_LATER = ["permission-denied", "screen-permission-denied"];

type Props = { snapshot: PortableMemorySnapshot; onChanged: (done: Promise<boolean>) => void };

/** What is written down, each with a switch of its own, and why a line stays empty. */
export function WrittenLines({ snapshot, onChanged }: Props) {
  const { capture, capabilities, silentApps } = snapshot;
  const { t } = useTranslation("memory");
  const setCapture = usePortableMemoryStore((state) => state.setCapture);
  const reasonOf = (line: CaptureLine) => {
    const capability = capabilities?.[line];
    if (!capability || capability.available) return undefined;
    const { reason } = capability;
    return (PASSING as readonly string[]).includes(reason) ? undefined : (reason as Exclude<typeof reason, Passing>);
  };
  const lacksLibrary = desktop()?.platform === "win32" && LINES.some((line) => reasonOf(line) === "model-unavailable");
  return (
    <Half title={t("written.title")}>
      {LINES.map((line) => {
        const reason = reasonOf(line);
        const isNever = reason !== undefined && !(asksForRights(snapshot) && GIVEN_LATER.includes(reason));
        return (
          <ProfileSettingRow
            key={line}
            compact
            label={t(`written.${line}`)}
            status={reason && t(`reasons.${reason}`)}
            control={
              <Switch
                ariaLabel={t(`written.${line}`)}
                // Where nothing can ever be noted, nothing looks as if it were.
                checked={capture[line] && !isNever}
                disabled={isNever}
                onCheckedChange={(wanted) => onChanged(setCapture(line, wanted))}
              />
            }
          />
        );
      })}
      {lacksLibrary && <ProfileSettingRow compact label={t("library.title")} description={t("library.text")} />}
      {silentApps && silentApps.length > 0 && <SilentApps apps={silentApps} />}
    </Half>
  );
}

/** Of some programs nothing can be noted, however the switches stand. Browsers tell when they are started so. */
function SilentApps({ apps }: { apps: readonly SilentApp[] }) {
  const { t } = useTranslation("memory");
  const names = new Intl.ListFormat(uiLocale()).format(apps.map(({ name }) => name));
  const browser = apps.find(({ isBrowser }) => isBrowser);
  const copy = async () => {
    const start = `"${browser?.program}" --force-renderer-accessibility`;
    const line = desktop()?.platform === "win32" ? start : `ACCESSIBILITY_ENABLED=1 ${start}`;
    if (await copyTextToClipboard(line)) notify.success(t("silent.copied"));
  };
  return (
    <ProfileSettingRow
      compact
      label={<span className="wrap-anywhere">{t("silent.title", { apps: names })}</span>}
      description={t(browser ? "silent.browser" : "silent.text")}
      {...(browser && { actionLabel: t("silent.copy"), onAction: () => void copy() })}
    />
  );
}
