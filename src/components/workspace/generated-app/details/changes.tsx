import { ChevronDown } from "lucide-react";
import { useState } from "react";
import { cn } from "#src/components/ui/class-names.ts";
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from "#src/components/ui/collapsible.tsx";
import { Spinner } from "./spinner.tsx";
import { useTranslation } from "#src/i18n/apps.ts";
import { diffVersionFiles } from "#src/services/apps/beside/source.ts";
import {
  type AppVersion,
  fetchAppVersionChanges,
  fetchAppVersionFileContent,
  fetchAppVersionFileDiff,
  fetchAppVersionFiles,
  isUnsupportedVersionEndpoint,
  type VersionChange,
} from "#src/services/apps/beside/versions.ts";
import type { LocalServerClient } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { VersionDiffView } from "./diff-view.tsx";
import { SourceText } from "./file-view.tsx";
import { useAnswer } from "./use-answer.ts";
import { WorkspaceFileIcon } from "./workspace-file-icon.tsx";

type Changes =
  | { kind: "baseline" }
  /** `exact`: the device has compared the lines, too. */
  | { kind: "ready"; changes: readonly VersionChange[]; approximate: boolean; truncated: boolean; exact: boolean };

async function changesOf(
  client: LocalServerClient,
  app: string,
  version: AppVersion,
  previous: AppVersion | undefined,
): Promise<Changes> {
  try {
    const { base, changes, truncated } = await fetchAppVersionChanges(client, app, version.commit);
    if (!base && !changes.length) return { kind: "baseline" };
    return { kind: "ready", changes, truncated, approximate: false, exact: true };
  } catch (error) {
    if (!isUnsupportedVersionEndpoint(error)) throw error;
  }
  if (!previous) return { kind: "baseline" };
  const [now, before] = await Promise.all(
    [version, previous].map(async ({ commit }) =>
      (await fetchAppVersionFiles(client, app, commit)).flatMap(({ files }) => files),
    ),
  );
  return { kind: "ready", ...diffVersionFiles(now ?? [], before ?? []), truncated: false, exact: false };
}

type VersionChangesSectionProps = {
  client: LocalServerClient;
  app: string;
  version: AppVersion;
  previous: AppVersion | undefined;
};

const MOST_AT_ONCE = 100;
const KINDS = ["added", "modified", "removed"] as const;

/** What a version has changed against the one before it. */
export function VersionChangesSection({ client, app, version, previous }: VersionChangesSectionProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [isOpen, setOpen] = useState(true);
  const [opened, setOpened] = useState<string>();
  const [most, setMost] = useState(MOST_AT_ONCE);
  const { value, hasFailed } = useAnswer(`${client.deviceSn} ${app} ${version.commit}`, () =>
    changesOf(client, app, version, previous),
  );
  const all = value?.kind === "ready" ? value.changes : [];
  const counts = KINDS.flatMap((kind) => {
    const count = all.filter((change) => change.kind === kind).length;
    return count ? [`${t(`apps:files.changes.${kind}`)} ${count}`] : [];
  });
  let note = "";
  if (hasFailed) note = t("apps:files.changes.failed");
  else if (value?.kind === "baseline") note = t("apps:files.changes.baseline");
  else if (value && !all.length) note = t("apps:files.changes.none");
  return (
    <Collapsible open={isOpen} onOpenChange={setOpen} className="mt-5">
      <SectionTrigger isOpen={isOpen}>
        {version.version_number === undefined
          ? t("apps:files.changes.title")
          : t("apps:files.changes.titleOf", { number: version.version_number })}
        {!value && !hasFailed && <Spinner className="size-3" />}
        {counts.length > 0 && <span className="sr-only">{counts.join(" · ")}</span>}
      </SectionTrigger>
      <CollapsibleContent className="-mx-2 px-2">
        {note && <p className="py-2 text-footnote text-tertiary">{note}</p>}
        <ul>
          {all.slice(0, most).map((change) => (
            <li key={change.path}>
              <button
                type="button"
                aria-expanded={opened === change.path}
                className="-mx-2 flex h-9 w-[calc(100%+1rem)] cursor-pointer items-center gap-2.5 rounded-control px-2 text-left text-small hover:bg-fill"
                onClick={() => setOpened(opened === change.path ? undefined : change.path)}
              >
                <WorkspaceFileIcon name={change.path} />
                <span
                  title={change.path}
                  className={cn("min-w-0 flex-1 truncate", change.kind === "removed" && "line-through")}
                >
                  {change.path}
                </span>
                <span className="sr-only">{t(`apps:files.changes.${change.kind}`)}</span>
                <ChangeStat change={change} />
              </button>
              {opened === change.path && value?.kind === "ready" && (
                <ChangedFile
                  client={client}
                  app={app}
                  change={change}
                  commit={version.commit}
                  previous={previous?.commit}
                  hasDiffs={value.exact}
                />
              )}
            </li>
          ))}
        </ul>
        {all.length > most && (
          <button
            type="button"
            className="h-8 cursor-pointer text-footnote font-medium hover:underline"
            onClick={() => setMost(most + 5 * MOST_AT_ONCE)}
          >
            {t("apps:files.changes.more", { count: all.length - most })}
          </button>
        )}
        {value?.kind === "ready" && value.truncated && (
          <p className="py-2 text-caption text-tertiary">{t("apps:files.truncated")}</p>
        )}
        {value?.kind === "ready" && value.approximate && (
          <p className="py-2 text-caption text-tertiary">{t("apps:files.changes.approximate")}</p>
        )}
      </CollapsibleContent>
    </Collapsible>
  );
}

export const SectionTrigger = ({ isOpen, children }: { isOpen: boolean; children: React.ReactNode }) => (
  <CollapsibleTrigger className="-ml-0.5 flex h-8 cursor-pointer items-center gap-2 rounded-chip text-footnote text-secondary hover:text-primary">
    <ChevronDown
      aria-hidden
      className={cn("size-3.5 text-rest transition-transform", !isOpen && "-rotate-90")}
      strokeWidth={1.75}
    />
    {children}
  </CollapsibleTrigger>
);

/** Lines where the device has counted them, else the size. */
export function ChangeStat({ change: { additions, deletions, size } }: { change: VersionChange }) {
  if (additions === undefined && deletions === undefined)
    return <span className="text-caption text-tertiary tabular-nums">{formatBytes(size)}</span>;
  return (
    <span className="flex gap-1 text-caption tabular-nums">
      {additions !== undefined && <span className="text-success">+{additions}</span>}
      {deletions !== undefined && <span className="text-error">−{deletions}</span>}
    </span>
  );
}

type ChangedFileProps = {
  client: LocalServerClient;
  app: string;
  change: VersionChange;
  commit: string;
  previous: string | undefined;
  hasDiffs: boolean;
};

type Shown = { patch: string } | { content: string };

function ChangedFile({ client, app, change, commit, previous, hasDiffs }: ChangedFileProps) {
  const { t } = useTranslation(["common", "apps"]);
  const { value, hasFailed } = useAnswer(`${app} ${commit} ${change.path}`, async (): Promise<Shown> => {
    const patch = hasDiffs && (await fetchAppVersionFileDiff(client, app, commit, change.path).catch(() => ""));
    if (patch) return { patch };
    const from = change.kind === "removed" ? previous : commit;
    if (from === undefined) throw new Error("there is no version with this file");
    return { content: (await fetchAppVersionFileContent(client, app, from, change.path)).content };
  });
  return (
    <div className="pt-0.5 pb-3">
      {hasFailed && <p className="text-footnote text-tertiary">{t("apps:files.failed")}</p>}
      {!value && !hasFailed && <Spinner className="m-2 size-3.5" />}
      {value && "patch" in value && <VersionDiffView patch={value.patch} />}
      {value && "content" in value && (
        <>
          {hasDiffs && <p className="pb-1.5 text-caption text-tertiary">{t("apps:files.wholeFile")}</p>}
          <SourceText text={value.content} className="max-h-80" />
        </>
      )}
    </div>
  );
}
