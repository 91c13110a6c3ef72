import { Cctv, Heart, type LucideIcon, Monitor, Printer, Server } from "lucide-react";
import { useState } from "react";
import { useThingsInChat } from "#src/components/profile/connectors/at-home/use-things-in-chat.ts";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { Switch } from "#src/components/ui/switch.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import { changeFailureText } from "#src/services/local-server/index.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { letThingBeUsed, switchThingInChat, type ThingInChat } from "#src/stores/hardware/in-chat.ts";
import { searchFor } from "#src/utils/search-words.ts";

const ICONS: Record<ThingInChat["kind"], LucideIcon> = {
  camera: Cctv,
  printer3d: Printer,
  pc_node: Monitor,
  server: Server,
  health: Heart,
};

type Chat = { agentId: string; conversationId: string; query: string };

/** What this chat may use at home. What was given to it can be taken back here. */
export function ThingsInChat({ agentId, conversationId, query }: Chat) {
  const { t } = useTranslation(["connections", "common"]);
  const client = useStandingLocalServerClient();
  const { value: things, refresh } = useThingsInChat(client, { agentId, sessionId: conversationId });
  const [changing, setChanging] = useState<string>();
  const nameOf = ({ kind, name }: ThingInChat) => name ?? t(`home.kind.${kind}`);
  const fits = searchFor(query);
  const shown = things?.filter((thing) => fits(nameOf(thing)));
  if (!client || !shown?.length) return null;
  const run = async ({ grant }: ThingInChat, work: Promise<unknown>) => {
    setChanging(grant.provider);
    await work.catch((cause: unknown) =>
      notify.error(changeFailureText(cause, t("sheet.notChanged")), { id: "chat-connectors", cause }),
    );
    await refresh();
    setChanging(undefined);
  };
  const change = (thing: ThingInChat, enabled: boolean) =>
    run(thing, switchThingInChat(client, agentId, conversationId, thing, enabled));
  const allow = (thing: ThingInChat) => run(thing, letThingBeUsed(client, agentId, thing));
  const lackOf = ({ kind, inTheWay }: ThingInChat) =>
    inTheWay === "agent"
      ? t("inTheWay.agent")
      : inTheWay === "thing"
        ? t("atHome.trouble.off")
        : t(`home.kind.${kind}`);
  return (
    <section aria-label={t("home.title")}>
      <h3 className="pt-5 pb-1 text-footnote font-medium text-tertiary">{t("home.title")}</h3>
      <ul>
        {shown.map((thing) => {
          const { kind, inTheWay, isGiven, grant } = thing;
          const isShut = inTheWay === "agent" || inTheWay === "thing";
          const action = t(inTheWay === "thing" ? "guide.does.allow_on_device" : "sheet.allow");
          const Icon = ICONS[kind];
          return (
            <li
              key={grant.provider}
              className="flex min-h-16 items-center gap-3.5 border-b border-line py-2 last:border-b-0"
            >
              <span
                aria-hidden
                className="grid size-10 shrink-0 place-items-center rounded-control bg-fill text-secondary"
              >
                <Icon className="size-4.5" strokeWidth={1.75} />
              </span>
              <div className="min-w-0 flex-1">
                <div className="truncate text-small font-medium">
                  <bdi>{nameOf(thing)}</bdi>
                </div>
                <div className="text-footnote text-tertiary">{lackOf(thing)}</div>
              </div>
              {isShut && (
                <AgreeButton
                  variant="outline"
                  size="sm"
                  disabled={changing !== undefined}
                  aria-label={t("common:actionOn", { action, name: nameOf(thing) })}
                  onClick={() => void allow(thing)}
                >
                  {action}
                </AgreeButton>
              )}
              <Switch
                ariaLabel={t("sheet.switch", { service: nameOf(thing) })}
                checked={isGiven}
                loading={changing === grant.provider}
                // What is on can be taken back in any case.
                disabled={isShut && !isGiven}
                onCheckedChange={(enabled) => void change(thing, enabled)}
              />
            </li>
          );
        })}
      </ul>
    </section>
  );
}
