import { Download } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { FileTypeIcon } from "#src/components/workspace/content/file-type-icon.tsx";
import { useTranslation } from "#src/i18n/index.ts";
import { usesDesktopDeviceMedia } from "#src/services/local-server/index.ts";
import { formatBytes } from "#src/utils/format-bytes.ts";
import { KindRouter } from "./kind-router.tsx";
import type { KindInputs } from "./kinds/kind-inputs.ts";
import { resolveKind } from "./resolve-kind.ts";
import { useDownload } from "./use-download.ts";

export type FilePreviewContentProps = KindInputs & {
  /** When the device last saw it change, in seconds. */
  contentVersion?: number | undefined;
  /** When an agent made it, in milliseconds, as far as its conversation tells. */
  madeAt?: number | undefined;
  /** Without a bar above the file, where its surroundings name it already. */
  bare?: boolean;
  /** Further controls at the end of that bar. */
  headerActions?: ReactNode;
};

/** A file of a device, to be read, looked at or played, in whatever place it is given. */
export function FilePreviewContent(props: FilePreviewContentProps) {
  const { contentVersion, madeAt, bare, headerActions, ...file } = props;
  const version = useVersion(file.path, [file.size, contentVersion, madeAt]);
  return (
    <section aria-label={file.filename} className="flex h-full min-h-0 flex-col">
      {!bare && (
        <header className="flex h-12 shrink-0 items-center gap-1 border-b border-line pr-2 pl-4">
          <FileHeading {...file} />
          <DownloadButton {...file} />
          {headerActions}
        </header>
      )}
      <div className="min-h-0 flex-1">
        <KindRouter key={identityOf(file, version)} {...file} />
      </div>
    </section>
  );
}

export function FileHeading({ filename, fileType, size }: Pick<KindInputs, "filename" | "fileType" | "size">) {
  return (
    <div className="flex min-w-0 flex-1 items-center gap-2.5">
      <FileTypeIcon name={filename} {...(fileType !== undefined && { fileType })} />
      <h2 className="truncate text-small font-medium" title={filename}>
        {filename}
      </h2>
      {size !== undefined && size > 0 && (
        <span className="shrink-0 text-footnote text-tertiary tabular-nums">{formatBytes(size)}</span>
      )}
    </div>
  );
}

export function DownloadButton({ client, path, filename }: Pick<KindInputs, "client" | "path" | "filename">) {
  const { t } = useTranslation();
  const { isSaving, save } = useDownload(client, path, filename);
  return (
    <Button variant="ghost" size="toolbar-icon" aria-label={t("download.label")} busy={isSaving} onClick={save}>
      <Download className="size-4" strokeWidth={1.75} aria-hidden />
    </Button>
  );
}

type Facts = readonly [size: number | undefined, changedAt: number | undefined, madeAt: number | undefined];

const areOther = (before: Facts, now: Facts): boolean =>
  before.some((fact, at) => Boolean(fact && now[at]) && fact !== now[at]) || isMadeAnew(before, now);

/** An agent may change a file that the user has opened from elsewhere, and tell of it for the first time. */
const isMadeAnew = ([, changedAt, madeBefore]: Facts, [, , madeAt = 0]: Facts): boolean =>
  !madeBefore && changedAt !== undefined && Math.floor(madeAt / 1000) > changedAt;

/** Counts the versions of a file. What only becomes known of one, such as its size, makes no other. */
function useVersion(path: string, facts: Facts): number {
  const [known, keep] = useState({ path, facts, version: 0 });
  if (known.path === path && facts.every((fact, at) => fact === known.facts[at])) return known.version;
  const version = known.version + (known.path === path && areOther(known.facts, facts) ? 1 : 0);
  keep({ path, facts, version });
  return version;
}

const clientNumbers = new WeakMap<object, number>();
let clients = 0;

/**
 * What is shown begins anew with another file, another version of it or another way to the device. Only films that the
 * host streams play on: the way changes below them.
 */
function identityOf({ client, path, ...file }: KindInputs, version: number): string {
  if (resolveKind(file) === "video" && usesDesktopDeviceMedia(client, path))
    return JSON.stringify([client.deviceSn, path, version]);
  if (!clientNumbers.has(client)) clientNumbers.set(client, ++clients);
  return JSON.stringify([clientNumbers.get(client), path, version]);
}
