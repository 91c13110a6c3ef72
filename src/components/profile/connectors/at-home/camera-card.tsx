import { ChevronRight } from "lucide-react";
import { useTranslation } from "#src/i18n/connections.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { LiveView } from "./live-view.tsx";
import { RecordingButton } from "./recording-button.tsx";
import { PermissionRow } from "./thing-fields.tsx";
import { useAgentAccess } from "./use-agent-access.ts";
import { stepTrouble, useStep } from "./use-step.ts";
import { USUAL_DAYS, useRecording } from "./use-recording.ts";
import { useWatches } from "./use-watches.ts";

type Props = {
  client: LocalServerClient;
  camera: HardwareCamera;
  agent: { id: string; name: string } | undefined;
  /** Something stands before it: one picture at a time. */
  isCovered: boolean;
  onOpen: () => void;
};

/** One camera with what it sees now, beside who may look through it. */
export function CameraCard({ client, camera, agent, isCovered, onOpen }: Props) {
  const { t } = useTranslation("connections");
  const access = useAgentAccess(client, "cameras", agent?.id);
  const { busy, failure, run } = useStep<"access">();
  const watches = useWatches(client, camera);
  const trouble = failure ?? watches.failure;
  const recording = useRecording({ client, camera, agent });
  const people = watches.policies.filter((policy) => policy["subject_kind"] === "person");
  const tellWhoComes = (isWanted: boolean) => {
    const [known] = people;
    if (!isWanted) void watches.end(people.filter(({ enabled }) => enabled));
    else if (known) void watches.change(known, true);
    else if (agent) void watches.create({ agentId: agent.id, subject: "person", retentionDays: 0, zone: undefined });
  };
  return (
    <section
      aria-label={camera.name}
      className="-mx-4 grid grid-cols-[4fr_3fr] overflow-hidden rounded-card border border-line-strong max-[56rem]:grid-cols-2 max-md:grid-cols-1"
    >
      {isCovered ? (
        <div className="min-h-54 bg-black" />
      ) : (
        <LiveView client={client} camera={camera} className="aspect-auto h-full min-h-54" />
      )}
      <div className="flex min-w-0 flex-col py-3.5 pr-[15px] pl-5">
        <h3 className="truncate text-small font-semibold">
          <bdi>{camera.name}</bdi>
        </h3>
        {agent && (
          <PermissionRow
            title={t("atHome.camera.mayLook", { agent: agent.name })}
            description={access.obstacle ?? t("atHome.camera.mayLookNote")}
            checked={access.isAllowed}
            disabled={!access.isKnown}
            loading={busy === "access"}
            onChange={(isAllowed) => void run("access", () => access.change(isAllowed))}
          />
        )}
        {agent && watches.isOffered && (
          <PermissionRow
            title={t("atHome.watch.who")}
            checked={people.some(({ enabled }) => enabled)}
            disabled={watches.isLoading || watches.hasFailed}
            loading={watches.busy !== undefined}
            onChange={tellWhoComes}
          />
        )}
        {trouble && (
          <p role="alert" className="text-footnote text-error">
            {stepTrouble(trouble)}
          </p>
        )}
        {recording.abilities?.recording && (
          <div className="mt-2">
            <RecordingButton recording={recording} days={USUAL_DAYS} isOn={camera.enabled} size="sm" />
          </div>
        )}
        <button
          type="button"
          className="-mx-2 mt-auto flex min-h-10 cursor-pointer items-center justify-between rounded-control px-2 text-left text-small hover:bg-fill"
          onClick={onOpen}
        >
          {t("atHome.camera.settings")}
          <ChevronRight aria-hidden className="size-4 text-rest" />
        </button>
      </div>
    </section>
  );
}
