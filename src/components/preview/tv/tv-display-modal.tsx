import { Tv } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { EmptyState } from "#src/components/ui/empty.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { SkeletonText } from "#src/components/ui/skeleton.tsx";
import { useTranslation } from "#src/i18n/content.ts";
import { switchScreen } from "#src/services/hardware/screens.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import type { TVTarget } from "#src/services/local-server/domains/tv-display.ts";
import { ownLife } from "#src/utils/session/index.ts";

const DISCOVERY_MS = 15_000;

type TVDisplayModalProps = {
  open: boolean;
  client: LocalServerClient | undefined;
  /** What the user wants with it; otherwise to show something. */
  title?: string;
  onClose: () => void;
  /** The dialog waits for what is done with the screen. */
  onConnected?: (target: TVTarget) => void | Promise<void>;
};

/** The screens that the device can show things on. One of them is connected or let go at a time. */
export function TVDisplayModal({ open, client, title, onClose, onConnected }: TVDisplayModalProps) {
  const { t } = useTranslation("content");
  const [targets, setTargets] = useState<readonly TVTarget[]>();
  const [busy, setBusy] = useState<string>();
  const [hasFailed, setFailed] = useState(false);

  const run = async (what: string, act: (device: LocalServerClient) => Promise<void>) => {
    if (!client || busy) return;
    setBusy(what);
    setFailed(false);
    try {
      await act(client);
    } catch (error) {
      console.warn("[preview] a screen can't be reached", error);
      setFailed(true);
    }
    setBusy(undefined);
  };
  const discover = () =>
    run("list", async (device) => setTargets(await device.discoverTVTargets({ timeoutMs: DISCOVERY_MS })));
  const lookAround = useEffectEvent(discover);
  useEffect(() => {
    if (!open || !client) return undefined;
    const { isOver, end } = ownLife();
    const list = async () => {
      const known = await client.listTVTargets().catch(() => undefined);
      if (isOver()) return;
      setTargets(known);
      setFailed(known === undefined);
      if (known?.length === 0) void lookAround();
    };
    void list();
    return end;
  }, [open, client]);
  const connect = ({ target_id: id, connection_state: state }: TVTarget) =>
    run(id, async (device) => {
      const answer = await switchScreen(device, id, state !== "connected");
      setTargets((known) => known?.map((target) => (target.target_id === answer.target_id ? answer : target)));
      if (answer.connection_state === "connected") await onConnected?.(answer);
    });

  return (
    <Modal
      open={open}
      onClose={onClose}
      title={title ?? t("tvDisplay.title")}
      footer={
        <Button variant="outline" busy={busy === "list"} onClick={() => void discover()}>
          {t("tvDisplay.search")}
        </Button>
      }
    >
      {hasFailed && (
        <p role="alert" className="mb-3 text-error">
          {t("tvDisplay.failed")}
        </p>
      )}
      {(targets ? busy === "list" && !targets.length : !hasFailed) && <SkeletonText lines={2} />}
      {targets?.length === 0 && !busy && <EmptyState icon={Tv} title={t("tvDisplay.none")} />}
      <ul className="divide-y divide-line">
        {targets?.map((target) => {
          const isConnected = target.connection_state === "connected";
          return (
            <li key={target.target_id} className="flex items-center gap-3 py-2.5">
              <Tv className="size-4 shrink-0 text-rest" strokeWidth={1.75} aria-hidden />
              <span className="min-w-0 flex-1 truncate text-primary">{target.display_name}</span>
              <Button
                variant={isConnected ? "secondary" : "outline"}
                size="sm"
                busy={busy === target.target_id}
                onClick={() => void connect(target)}
              >
                {t(isConnected ? "tvDisplay.disconnect" : "tvDisplay.connect")}
              </Button>
            </li>
          );
        })}
      </ul>
    </Modal>
  );
}
