import { useNavigate } from "@tanstack/react-router";
import { useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import type { LeaveForNavigation } from "#src/components/workspace/schedule/use-task-conversation.ts";
import { useTranslation } from "#src/i18n/agent.ts";
import { type AgentPlace, clientOf } from "#src/stores/agent-texts/index.ts";
import { markGuideEntryIntent } from "#src/stores/guide/entry.ts";

type TalkAgainProps = { name: string; place: AgentPlace; leave: LeaveForNavigation };

/** Leads back into the first talk with the assistant. */
export function TalkAgain({ name, place, leave }: TalkAgainProps) {
  const { t } = useTranslation("agent");
  const navigate = useNavigate();
  const [isBusy, setBusy] = useState(false);
  const begin = async () => {
    setBusy(true);
    try {
      const client = clientOf(place);
      const { forgetGuide } = await import("#src/stores/guide/talk.ts");
      await forgetGuide(client);
      markGuideEntryIntent(client.deviceSn);
      await navigate({ to: "/onboarding/conversation", search: { sn: client.deviceSn } });
      return true;
    } catch (error) {
      console.warn("[guide] the talk can't begin anew:", error);
      notify.error(t("soul.talkAgain.failed"), { id: "talk-again" });
      return false;
    } finally {
      setBusy(false);
    }
  };
  return (
    <div className="flex flex-wrap items-center gap-4 border-t border-line pt-5">
      <div className="min-w-0 flex-1 basis-60">
        <h3 className="text-small font-medium">{t("soul.talkAgain.title")}</h3>
        <p className="mt-0.5 text-footnote wrap-anywhere text-secondary">{t("soul.talkAgain.text", { name })}</p>
      </div>
      <Button variant="outline" size="sm" busy={isBusy} onClick={() => leave(begin)}>
        {t("soul.talkAgain.action")}
      </Button>
    </div>
  );
}
