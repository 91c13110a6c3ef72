import { useState } from "react";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { setComputerAgentUsage, usageResponse } from "#src/services/hardware/computers.ts";
import { httpStatusOf, type LocalServerClient } from "#src/services/local-server/index.ts";
import { ThingDialog } from "./thing-dialog.tsx";
import { PermissionRow, ThingFields } from "./thing-fields.tsx";
import { stepTrouble, useStep } from "./use-step.ts";

type Props = {
  client: LocalServerClient;
  /** `ownName` is the one that it was given; `name` also tells it from others. */
  computer: { id: string; name: string; ownName: string };
  onChanged: () => void;
  onClose: () => void;
};

/** Another computer of the account: its name, and whether agents may use it. */
export function ComputerDialog({ client, computer: { id, name, ownName }, onChanged, onClose }: Props) {
  const { t } = useTranslation("connections");
  const { busy, failure, run } = useStep<"change" | "rename">();
  const [typed, setTyped] = useState(ownName);
  const [saved, setSaved] = useState<string>();
  const rename = () =>
    void run("rename", async () => {
      const wanted = typed.trim();
      if (!wanted) return;
      await client.renameHardwarePCNode(id, wanted);
      setSaved(wanted);
      onChanged();
    });
  const { value, hasFailed, refresh } = useLoaded(`computer usage ${client.deviceSn} ${id}`, () =>
    client.getComputerUsage(id).then(usageResponse, (error: unknown) => {
      // It does no work for agents, and only has a name.
      if (httpStatusOf(error) === 404) return null;
      throw error;
    }),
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
      title={saved ?? name}
      isBusy={busy !== undefined}
      trouble={failure ? stepTrouble(failure) : hasFailed ? t("atHome.trouble.step") : undefined}
      done={saved === undefined || failure ? undefined : t("atHome.saved")}
      submit={{ label: t("atHome.server.save"), isBusy: busy === "rename", onSubmit: rename }}
      onClose={onClose}
    >
      <ThingFields
        fields={[{ name: "name", label: t("atHome.fields.name") }]}
        values={{ name: typed }}
        faults={typed.trim() ? [] : ["name"]}
        isLocked={busy !== undefined}
        onChange={(_name, value) => setTyped(value)}
      />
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
        value === undefined && !hasFailed && <SkeletonText lines={2} />
      )}
    </ThingDialog>
  );
}
