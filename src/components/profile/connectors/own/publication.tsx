import { useEffect, useRef, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { useConfirm } from "#src/components/ui/confirm/confirm.tsx";
import { useTranslation } from "#src/i18n/connections.ts";
import {
  submitConnectorPublication,
  submitConnectorPublicationUpgrade,
  takeDownConnectorPublication,
  withdrawConnectorPublication,
} from "#src/services/connectors/custom/cloud.ts";
import type { ConnectorPublication, CustomConnection } from "#src/services/connectors/custom/records.ts";
import { knownConnectorSources, loadPublications } from "#src/stores/connectors/sources.ts";
import { ownLife } from "#src/utils/session/index.ts";

export type PublicationAction = "submit" | "withdraw" | "take-down";

export function connectorPublicationAction(
  publication: Pick<ConnectorPublication, "review_status"> | undefined,
): PublicationAction | undefined {
  const status = publication?.review_status;
  if (status === "reviewing" || status === "returned") return "withdraw";
  if (status === "published") return "take-down";
  const isOver = status === undefined || ["rejected", "withdrawn", "taken_down_by_author"].includes(status);
  return isOver ? "submit" : undefined;
}

/** 1.2.9 is followed by 1.2.10. */
export function nextPublicationVersion(version: string): string {
  const [major = 1, minor = 0, patch = 0] = version.split(".").map((part) => Number.parseInt(part, 10) || 0);
  return `${major}.${minor}.${patch + 1}`;
}

const newest = (publications: readonly ConnectorPublication[], id: string) =>
  publications
    .filter((one) => one.source_connection_id === id)
    .toSorted((a, b) => (b.updated_at ?? "").localeCompare(a.updated_at ?? ""))[0];

/** The user's offer of a connection to everybody, and what can be done with it now. */
export function Publication({ connection }: { connection: CustomConnection }) {
  const { t } = useTranslation("connections");
  const confirm = useConfirm();
  const [publication, setPublication] = useState(() => newest(knownConnectorSources().publications, connection.id));
  const [hasFailed, setFailed] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const running = useRef(false);
  const { id, name, kind } = connection;
  // Others decide about it meanwhile.
  useEffect(() => {
    const { isOver, end } = ownLife();
    const look = async () => {
      await loadPublications();
      if (!isOver() && !running.current) setPublication(newest(knownConnectorSources().publications, id));
    };
    void look();
    return end;
  }, [id]);
  const action = connectorPublicationAction(publication);

  const run = async (
    work: () => Promise<ConnectorPublication | undefined>,
    isMade: (now: ConnectorPublication | undefined) => boolean,
  ) => {
    if (running.current) return;
    running.current = true;
    setBusy(true);
    setFailed(false);
    try {
      const next = await work();
      if (next) setPublication(next);
    } catch {
      // The answer may have been lost: what the cloud has counts.
      await loadPublications();
      const now = newest(knownConnectorSources().publications, id);
      setPublication(now);
      setFailed(!isMade(now));
    } finally {
      running.current = false;
      setBusy(false);
    }
  };
  const description = t("own.offer.description", { name });
  const press = () =>
    run(
      async () => {
        if (action === "submit")
          return submitConnectorPublication(id, { display_name: name, description, category: kind });
        if (!publication) return undefined;
        if (action === "withdraw") return withdrawConnectorPublication(publication.id);
        const isSure = await confirm({
          title: t("own.offer.takeDownTitle", { name: publication.display_name }),
          confirmLabel: t("own.offer.take-down"),
          cancelLabel: t("own.offer.keep"),
          tone: "destructive",
          appearance: "standard",
          status: "warning",
        });
        return isSure ? takeDownConnectorPublication(publication.id) : undefined;
      },
      (now) => (connectorPublicationAction(now) === "submit") !== (action === "submit"),
    );
  const nextVersion = nextPublicationVersion(publication?.version ?? "");
  const upgrade = () =>
    run(
      async () => {
        if (!publication) return undefined;
        const { default_policy_enabled: isOn, default_policy_disabled_tools: off } = publication;
        return submitConnectorPublicationUpgrade(publication.id, {
          display_name: publication.display_name,
          description: publication.description || description,
          category: publication.category || publication.kind,
          version: nextVersion,
          ...(isOn !== undefined && { default_policy_enabled: isOn }),
          ...(off && { default_policy_disabled_tools: off }),
        });
      },
      (now) => now?.version === nextVersion,
    );
  const state = (["reviewing", "returned", "published", "rejected"] as const).find(
    (one) => one === publication?.review_status,
  );
  return (
    <section className="border-t border-line pt-4">
      <h3 className="text-footnote font-medium">{t("own.offer.title")}</h3>
      <div className="mt-1 flex flex-wrap items-center gap-3 text-footnote text-secondary">
        <p role="status" className="min-w-40 flex-1">
          {hasFailed
            ? t("own.offer.failed")
            : connection.status !== "active" && action === "submit"
              ? t("own.offer.needsActive")
              : t(`own.offer.state.${state ?? "none"}`)}
        </p>
        {publication?.review_status === "published" && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void upgrade()}>
            {t("own.offer.upgrade")}
          </Button>
        )}
        {action && (
          <Button
            variant="outline"
            size="sm"
            busy={isBusy}
            disabled={action === "submit" && connection.status !== "active"}
            onClick={() => void press()}
          >
            {t(`own.offer.${action}`)}
          </Button>
        )}
      </div>
    </section>
  );
}
