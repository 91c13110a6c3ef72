import { useRouter } from "@tanstack/react-router";
import { Plus, TriangleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { inLibrary } from "#src/utils/device-files/library-address.ts";
import { useTranslation } from "#src/i18n/connections.ts";
import { thingInTheWayOf } from "#src/services/hardware/in-the-way.ts";
import type { AgentRights, Around, OfferedThing, ThingRow } from "./kinds/kind.ts";

const ROW = "group/service relative flex min-h-16 items-center gap-3.5 py-2";
const TILE = "grid size-10 shrink-0 place-items-center rounded-control bg-fill text-secondary";
const WHOLE =
  "block max-w-full cursor-pointer truncate rounded-sm text-left text-small font-medium after:absolute after:inset-0 after:rounded-control";

export const ThingList = ({ title, children }: { title: string | undefined; children: ReactNode }) => (
  <section className="@container not-first:mt-7">
    {title && <h3 className="mb-2 text-footnote font-medium text-tertiary">{title}</h3>}
    <ul className="grid grid-cols-2 gap-x-8 @max-[34rem]:grid-cols-1 [&>li]:border-b [&>li]:border-line">{children}</ul>
  </section>
);

type OfferProps = { offer: OfferedThing; onAdd: () => void };

export const OfferRow = ({ offer: { icon: Icon, name, detail }, onAdd }: OfferProps) => (
  <li className={ROW}>
    <span aria-hidden className={TILE}>
      <Icon className="size-4.5" strokeWidth={1.75} />
    </span>
    <div className="min-w-0 flex-1">
      <button type="button" className={WHOLE} onClick={onAdd}>
        {name}
      </button>
      <p className="truncate text-footnote text-tertiary">{detail}</p>
    </div>
    <Plus aria-hidden className="size-4 text-rest" />
  </li>
);

type RowProps = { row: ThingRow; rights: AgentRights } & Pick<Around, "agent" | "client" | "home" | "onShow">;

export function Row({ row, rights, agent, ...around }: RowProps) {
  const { t } = useTranslation("connections");
  const router = useRouter();
  const { icon: Icon, name, trouble, opens, beside, isOff = false, agentsMay } = row;
  const mayAgent = agentsMay === undefined || !agent || rights[agentsMay] !== false;
  const inTheWay = thingInTheWayOf({ isOn: !isOff, mayAgent });
  const lack = inTheWay === "thing" ? t("atHome.trouble.off") : inTheWay && t("inTheWay.named", { agent: agent?.name });
  const detail = lack ? `${row.detail} · ${lack}` : row.detail;
  const open = () => {
    if (!opens) return;
    if ("folder" in opens) void router.navigate(inLibrary(opens.folder));
    else around.onShow(opens);
  };
  return (
    <li className={ROW}>
      <span aria-hidden className={TILE}>
        <Icon className="size-4.5" strokeWidth={1.75} />
      </span>
      <div className="min-w-0 flex-1">
        {opens ? (
          <button type="button" className={WHOLE} onClick={open}>
            <bdi>{name}</bdi>
          </button>
        ) : (
          <p className="truncate text-small font-medium">
            <bdi>{name}</bdi>
          </p>
        )}
        {trouble ? (
          <p className="flex items-center gap-1.5 text-footnote text-warning">
            <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
            {trouble}
          </p>
        ) : (
          <p className="truncate text-footnote text-tertiary">{detail}</p>
        )}
      </div>
      {beside?.(around)}
    </li>
  );
}
