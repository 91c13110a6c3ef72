import { Ban, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { useTranslation } from "#src/i18n/memory.ts";
import { deleteFromDay } from "#src/stores/portable-memory/read-pages.ts";
import { usePortableMemoryStore } from "#src/stores/portable-memory/index.ts";
import { useAppNames } from "../use-app-names.ts";

type Props = {
  date: string;
  group: { id: number; lastId: number; sourceCount: number };
  label: string;
  count: number;
  app: string;
  onDeleted: () => void;
};

/** Deletes notes for good, and on wish keeps their program out from then on. */
export function DeleteButton({ date, group, label, count, app, onDeleted }: Props) {
  const { t } = useTranslation("memory");
  const owner = usePortableMemoryStore(({ snapshot }) => snapshot?.accountId);
  const shownName = useAppNames();
  const [isBusy, setBusy] = useState(false);
  const remove = async (exclude: boolean) => {
    if (owner === undefined) return;
    setBusy(true);
    try {
      const done = await deleteFromDay(date, group, owner, exclude);
      if (done === "changed") notify.error(t("history.changed"));
      else onDeleted();
    } catch {
      notify.error(t("history.notDeleted"));
    } finally {
      setBusy(false);
    }
  };
  return (
    <Dropdown
      placement="bottomRight"
      menuSemantics
      items={[
        { key: "delete", danger: true, icon: <Trash2 aria-hidden />, label: t("history.delete", { count }) },
        ...(app
          ? [
              {
                key: "exclude",
                danger: true,
                icon: <Ban aria-hidden />,
                label: t("history.exclude", { app: shownName(app) }),
              },
            ]
          : []),
      ]}
      onSelect={(key) => void remove(key === "exclude")}
    >
      <Button variant="ghost" size="icon-sm" aria-label={label} busy={isBusy}>
        <Trash2 aria-hidden />
      </Button>
    </Dropdown>
  );
}
