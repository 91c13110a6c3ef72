import { CircleAlert, CircleArrowUp, Cloud, Ellipsis, type LucideIcon, Mic, Server } from "lucide-react";
import { useSyncExternalStore } from "react";
import { Dropdown } from "#src/components/ui/dropdown.tsx";
import { useTranslation } from "#src/i18n/transfer.ts";
import { useWaiting, type Waiting } from "#src/utils/waiting.ts";
import { RailRow } from "./rail-row.tsx";

const icons: Record<Waiting["kind"], LucideIcon> = {
  recording: Mic,
  trouble: CircleAlert,
  device: Server,
  update: CircleArrowUp,
  rent: Cloud,
};

const MOST = 3;
/** A low window needs its room for the chats. */
const LOW = "(height < 720px)";
const followHeight = (changed: () => void) => {
  const query = matchMedia(LOW);
  query.addEventListener("change", changed);
  return () => query.removeEventListener("change", changed);
};

/** What waits for the user's decision, above the account. Each row leads to where one decides. */
export function RailWaiting({ expanded }: { expanded: boolean }) {
  const { t } = useTranslation("transfer");
  const rows = useWaiting((state) => state.rows);
  const isLow = useSyncExternalStore(followHeight, () => matchMedia(LOW).matches);
  if (!rows.length) return null;
  const shown = rows.slice(0, isLow ? 1 : MOST);
  const more = rows.length - shown.length;
  return (
    <section aria-label={t("waiting")} className="flex shrink-0 flex-col">
      {shown.map((row) => {
        const Icon = icons[row.kind];
        return (
          <RailRow
            key={row.id}
            icon={<Icon aria-hidden />}
            text={row.says()}
            expanded={expanded}
            onClick={row.onChoose}
          />
        );
      })}
      {more > 0 && (
        <Dropdown
          placement="topLeft"
          menuClassName="max-w-80"
          items={rows.map(({ id, kind, says }) => {
            const Icon = icons[kind];
            return { key: id, label: says(), icon: <Icon aria-hidden /> };
          })}
          onSelect={(key) => rows.find(({ id }) => id === key)?.onChoose()}
        >
          <RailRow icon={<Ellipsis aria-hidden />} text={t("more", { count: more })} expanded={expanded} />
        </Dropdown>
      )}
    </section>
  );
}
