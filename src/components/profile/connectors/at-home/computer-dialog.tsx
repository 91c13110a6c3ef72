import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { setComputerAgentUsage, usageResponse } from "#src/services/hardware/computers.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { PermissionRow } from "./thing-fields.tsx";
import { useStep } from "./use-step.ts";

type Props = { client: LocalServerClient; computer: { id: string; name: string }; onClose: () => void };

/** Whether agents may use another computer of the account. */
export function ComputerDialog({ client, computer: { id, name }, onClose }: Props) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<"change">();
  const { value, hasFailed, refresh } = useLoaded(`computer usage ${client.deviceSn} ${id}`, async () =>
    usageResponse(await client.getComputerUsage(id)),
  );
  const change = (enabled: boolean) =>
    void run("change", () =>
      setComputerAgentUsage(client, id, enabled, value?.revision ?? 0).then(refresh, async (error: unknown) => {
        // Somebody else may have changed it: what counts is what the device has.
        await refresh();
        throw error;
      }),
    );
  return (
    <ThingDialog
      title={name}
      isBusy={busy !== undefined}
      trouble={hasFailed || failure ? t("atHome.trouble.step") : undefined}
      onClose={onClose}
    >
      {value ? (
        <PermissionRow
          title={t("atHome.computer.mayUse")}
          description={t("atHome.computer.mayUseNote")}
          checked={value.enabled}
          disabled={busy !== undefined}
          loading={busy === "change"}
          onChange={change}
        />
      ) : (
        !hasFailed && <SkeletonText lines={2} />
      )}
    </ThingDialog>
  );
}
