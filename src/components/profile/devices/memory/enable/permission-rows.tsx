import type { MemoryRight, PortableMemorySnapshot } from "#shared/memory/snapshot.ts";
import { notify } from "#src/components/ui/notify.tsx";
import { ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { desktop } from "#src/utils/desktop.ts";

const RIGHTS = ["accessibility", "screenRecording"] as const satisfies readonly MemoryRight[];

/** Only some systems ask their user before a program hears keys. */
export const asksForRights = ({ permissions }: PortableMemorySnapshot): boolean =>
  permissions.accessibility !== "not-applicable";
export const hasRequiredMemoryPermission = (snapshot: PortableMemorySnapshot): boolean =>
  !asksForRights(snapshot) || snapshot.permissions.accessibility === "granted";

/** What the system has to allow, and where. */
export function PermissionRows({ snapshot: { permissions, capture } }: { snapshot: PortableMemorySnapshot }) {
  const { t } = useTranslation("memory");
  const open = async (right: MemoryRight) => {
    const answer = await desktop()
      ?.portableMemory?.openPermissionGuide?.(right)
      .catch(() => undefined);
    if (!answer?.opened) notify.error(t("permissions.notOpened"));
  };
  const stateOf = (right: MemoryRight) => {
    const recovery = right === "screenRecording" && permissions.screenRecordingRecovery;
    if (recovery) return t(recovery === "checking" ? "permissions.checking" : "permissions.restart");
    const state = permissions[right];
    return t(`permissions.${state === "not-applicable" ? "notNeeded" : state}`);
  };
  return RIGHTS.map((right) => {
    const isNeeded = right === "accessibility" || capture.screenOcr;
    const isGranted = permissions[right] === "granted";
    return (
      <ProfileSettingRow
        key={right}
        label={t(`permissions.${right}`)}
        description={t(`permissions.${right}Text`)}
        value={isNeeded ? stateOf(right) : t("permissions.notNeeded")}
        valueTone={isNeeded && isGranted ? "success" : "muted"}
        {...(isNeeded && !isGranted && { actionLabel: t("permissions.open"), onAction: () => void open(right) })}
      />
    );
  });
}
