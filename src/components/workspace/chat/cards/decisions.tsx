import { FolderKey, FolderPen, Trash2 } from "lucide-react";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { useTranslation } from "#src/i18n/chat.ts";
import type { DeleteConfirm, PermissionRequest, WorkspaceChange } from "./card-data.ts";
import { widestPlaces } from "./concerned-places.ts";
import { ConcernedPaths, DecisionCard, type DecisionOutcome, ToBeRead } from "./decision-card.tsx";

type Answer = () => Promise<unknown>;
type Answers = { confirm?: Answer; cancel?: Answer };
type ReasonOf = (error: unknown) => string | undefined;

type PermissionPromptProps = {
  request: PermissionRequest;
  outcome: DecisionOutcome;
  onRespond: (action: "allowed" | "denied") => Promise<unknown>;
  reasonOf?: ReasonOf;
};

/** An agent wants to reach files that aren't its own. */
export function PermissionPrompt({ request, outcome, onRespond, reasonOf }: PermissionPromptProps) {
  const { t } = useTranslation("chat");
  const paths = widestPlaces(request.paths);
  return (
    <DecisionCard
      icon={<FolderKey className="size-4" strokeWidth={1.75} />}
      title={t("permission.title")}
      about={JSON.stringify(request)}
      labels={{ confirm: t("permission.allow"), cancel: t("permission.deny") }}
      outcomes={{ confirm: t("permission.allowed"), cancel: t("permission.denied") }}
      outcome={outcome}
      onAction={{ confirm: () => onRespond("allowed"), cancel: () => onRespond("denied") }}
      reasonOf={reasonOf}
    >
      <p>{t("permission.note", { count: paths.length })}</p>
      <ConcernedPaths paths={paths} />
    </DecisionCard>
  );
}

type DeleteConfirmCardProps = { data: DeleteConfirm; outcome: DecisionOutcome; actions: Answers; reasonOf?: ReasonOf };

/** An agent wants to delete files. */
export function DeleteConfirmCard({ data, outcome, actions, reasonOf }: DeleteConfirmCardProps) {
  const { t } = useTranslation("chat");
  const { paths, status } = data;
  const count = paths.length;
  return (
    <DecisionCard
      isDangerous
      icon={<Trash2 className="size-4" strokeWidth={1.75} />}
      title={t("deleteConfirm.title", { count })}
      about={JSON.stringify(data)}
      labels={{ confirm: t("deleteConfirm.delete", { count }), cancel: t("deleteConfirm.keep", { count }) }}
      outcomes={{ confirm: t("deleteConfirm.confirmed"), cancel: t("deleteConfirm.kept") }}
      outcome={toldBy(status) ?? outcome}
      onAction={actions}
      reasonOf={reasonOf}
    >
      <ConcernedPaths paths={paths} />
    </DecisionCard>
  );
}

type WorkspaceChangeCardProps = {
  data: WorkspaceChange;
  outcome: DecisionOutcome;
  actions: Answers;
  reasonOf?: ReasonOf;
};

/** An agent wants to change its own surroundings. */
export function WorkspaceChangeCard({ data, outcome, actions, reasonOf }: WorkspaceChangeCardProps) {
  const { t } = useTranslation("chat");
  const { title, description, paths, status } = data;
  return (
    <DecisionCard
      icon={<FolderPen className="size-4" strokeWidth={1.75} />}
      title={title === undefined ? t("workspaceChange.title") : <ForeignText>{title}</ForeignText>}
      about={JSON.stringify(data)}
      labels={{ confirm: t("workspaceChange.confirm"), cancel: t("workspaceChange.cancel") }}
      outcomes={{ confirm: t("workspaceChange.confirmed"), cancel: t("workspaceChange.cancelled") }}
      outcome={toldBy(status) ?? outcome}
      onAction={actions}
      reasonOf={reasonOf}
    >
      {description && (
        <ToBeRead>
          <ForeignText>{description}</ForeignText>
        </ToBeRead>
      )}
      {paths.length > 0 && <ConcernedPaths paths={paths} />}
    </DecisionCard>
  );
}

/** The device itself may say what was decided. */
const toldBy = (status: string | undefined): DecisionOutcome | undefined =>
  status === "confirmed"
    ? { state: "decided", decision: "confirm" }
    : status === "cancelled"
      ? { state: "decided", decision: "cancel" }
      : undefined;
