import { useState } from "react";
import { AvatarDialog } from "#src/components/profile/avatar/avatar-dialog.tsx";
import { AgentAvatar } from "#src/components/ui/agent-avatar.tsx";
import { Button } from "#src/components/ui/button.tsx";
import { t as say, useTranslation } from "#src/i18n/agent.ts";
import { LocalServerError } from "#src/services/local-server/index.ts";
import { type AgentPlace, clientOf } from "#src/stores/agent-texts/index.ts";
import { useLocalServerClient } from "#src/stores/connection/index.ts";
import { type Agent, useWorkspaceStore } from "#src/stores/workspace/index.ts";

/** The device's number for a picture that it doesn't take. */
const REJECTED = 90_004;

/** No text of the device is ever shown. */
function agentAvatarUploadErrorMessage(error: unknown): string {
  if (!(error instanceof LocalServerError)) return say("agent:soul.avatarNetworkFailed");
  return say(error.code === REJECTED ? "agent:soul.avatarRejected" : "agent:soul.avatarUnknownFailed");
}

/** How the agent looks in all windows. */
export function AgentPicture({ agent, place }: { agent: Agent; place: AgentPlace }) {
  const { t } = useTranslation("agent");
  const client = useLocalServerClient();
  const [isChoosing, setChoosing] = useState(false);
  const save = async (avatar: File): Promise<string | undefined> => {
    const upload = async () => clientOf(place).uploadAgentAvatar(place.agentId, avatar);
    try {
      // The same picture twice does no harm, and a lost answer says nothing.
      await upload().catch((error: unknown) => (error instanceof LocalServerError ? Promise.reject(error) : upload()));
    } catch (error) {
      return agentAvatarUploadErrorMessage(error);
    }
    await useWorkspaceStore.getState().fetchAgents();
    return undefined;
  };
  return (
    <div className="flex items-center gap-4">
      <AgentAvatar agent={agent} size="xl" decorative />
      <Button variant="outline" size="sm" disabled={!client} onClick={() => setChoosing(true)}>
        {t("soul.changeAvatar")}
      </Button>
      <AvatarDialog
        open={isChoosing}
        title={t("soul.avatar", { name: agent.name })}
        onSave={save}
        onClose={() => setChoosing(false)}
      />
    </div>
  );
}
