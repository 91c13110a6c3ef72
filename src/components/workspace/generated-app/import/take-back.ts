import { notify } from "#src/components/ui/notify.tsx";
import { t } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import { deleteAppInstance, type DeviceNow } from "#src/stores/device-apps/change-app.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { pause } from "#src/utils/pause.ts";

/** A slow device may still be at it for so long. */
const LOOK_AFTER_MS = [0, 2000, 5000, 15_000, 30_000];

/** Whether an app has the name of its package, or one that the device has made of it because that was taken. */
export const isNamedAfter = (slug: string, { name }: DeviceApp): boolean =>
  name.startsWith(slug) && !/[a-z]/i.test(name.slice(slug.length));

const instanceOf = ({ name, created_at }: DeviceApp) => `${name} ${created_at}`;
const versionOf = (app: DeviceApp) => `${instanceOf(app)} ${app.current_version_id}`;

/**
 * An import that was called off may have reached the device in the same moment. The app that comes of it goes into the
 * bin again. One that was replaced by it stays, and the user hears of it: only they know which version they want.
 */
export async function takeBackImport(now: DeviceNow, slug: string, before: readonly DeviceApp[]): Promise<void> {
  const instances = new Set(before.map(instanceOf));
  const versions = new Set(before.map(versionOf));
  for (const wait of LOOK_AFTER_MS) {
    await pause(wait);
    const apps = await now()
      ?.listNasApps()
      .catch(() => undefined);
    const come = apps?.find(
      (app) => app.state !== "recycled" && isNamedAfter(slug, app) && !versions.has(versionOf(app)),
    );
    if (!come) continue;
    if (instances.has(instanceOf(come))) notify.info(t("apps:importFile.lateReplaced", { name: titleOf(come) }));
    else await deleteAppInstance(now, come, false);
    return;
  }
}
