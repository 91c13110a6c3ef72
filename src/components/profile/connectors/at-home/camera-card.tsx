import { ChevronRight } from "lucide-react";
import { useTranslation } from "#src/i18n/connections.ts";
import type { HardwareCamera, LocalServerClient } from "#src/services/local-server/index.ts";
import { LiveView } from "./live-view.tsx";
import { PermissionRow } from "./thing-fields.tsx";
import { useAgentAccess } from "./use-agent-access.ts";
import { useStep } from "./use-step.ts";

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
  return (
    <section
      aria-label={camera.name}
      className="-mx-4 grid grid-cols-[4fr_3fr] overflow-hidden rounded-card border border-line-strong max-md:grid-cols-1"
    >
      {isCovered ? <div className="aspect-video bg-black" /> : <LiveView client={client} camera={camera} />}
      <div className="flex min-w-0 flex-col px-5 py-3.5">
        <h3 className="truncate text-small font-semibold">
          <bdi>{camera.name}</bdi>
        </h3>
        {agent && (
          <PermissionRow
            title={t("atHome.camera.mayLook", { agent: agent.name })}
            checked={access.isAllowed}
            disabled={!access.isKnown}
            loading={busy === "access"}
            onChange={(isAllowed) => void run("access", () => access.change(isAllowed))}
          />
        )}
        {failure && (
          <p role="alert" className="text-footnote text-error">
            {t("atHome.trouble.step")}
          </p>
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
