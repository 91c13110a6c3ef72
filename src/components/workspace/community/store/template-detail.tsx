import { CircleSlash, CloudOff, EarthLock, FileQuestion, type LucideIcon, Lock, ShieldAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { Button } from "#src/components/ui/button.tsx";
import { Modal } from "#src/components/ui/modal.tsx";
import { Skeleton, SkeletonText } from "#src/components/ui/skeleton.tsx";
import { uiLocale, useTranslation } from "#src/i18n/community.ts";
import { classifyOrvellShareError, type OrvellShareError } from "#src/services/orvell-shares/errors.ts";
import { getOrvellShare, type ShareDetail, type ShareTemplate } from "#src/services/orvell-shares/index.ts";
import { ownLife } from "#src/utils/session/index.ts";
import { showSiteRemixComingSoon } from "./remix.ts";
import { TemplateCover } from "./template-card.tsx";

const ICONS: Record<OrvellShareError["kind"], LucideIcon> = {
  notFound: FileQuestion,
  forbidden: Lock,
  regionMismatch: EarthLock,
  takenDown: CircleSlash,
  securityHold: ShieldAlert,
  unknown: FileQuestion,
};

/** In place of a template of which nothing may be shown. */
function OrvellShareErrorScreen({ info, onBack }: { info: OrvellShareError; onBack: () => void }) {
  const { t } = useTranslation("common");
  const Icon = ICONS[info.kind];
  return (
    <div role="alert" className="m-auto flex min-h-90 max-w-100 flex-col items-center justify-center p-8 text-center">
      <span className="mb-4 grid size-16 place-items-center rounded-full bg-fill text-tertiary">
        <Icon aria-hidden className="size-7" strokeWidth={1.5} />
      </span>
      <h2 className="text-title font-semibold">{info.title}</h2>
      <p className="mt-1 text-small text-balance text-secondary select-text">{info.message}</p>
      <Button variant="outline" className="mt-5" onClick={onBack}>
        {t("back")}
      </Button>
    </div>
  );
}

type Answer = { id: string; detail?: ShareDetail; error?: OrvellShareError };

async function answerOf(id: string): Promise<Answer> {
  try {
    return { id, detail: await getOrvellShare(id) };
  } catch (error) {
    console.warn("[store] a template couldn't be loaded:", error);
    return { id, error: classifyOrvellShareError(error) };
  }
}

/** The detail of the template that is looked at now. What comes for an earlier one is dropped. */
function useDetail(id: string) {
  const [answer, setAnswer] = useState<Answer>();
  useEffect(() => {
    const { take, end } = ownLife();
    void answerOf(id).then((found) => take(found, setAnswer));
    return end;
  }, [id]);
  const retry = () => {
    setAnswer(undefined);
    void answerOf(id).then((found) => setAnswer((newer) => newer ?? found));
  };
  return { ...(answer?.id === id ? answer : undefined), retry };
}

type AgentTemplateDetailProps = {
  id: string;
  /** As its card shows it. */
  fallbackTemplate: ShareTemplate | undefined;
  onClose: () => void;
};

export function AgentTemplateDetail({ id, fallbackTemplate, onClose }: AgentTemplateDetailProps) {
  const { t } = useTranslation(["community", "common"]);
  const { detail, error, retry } = useDetail(id);
  if (error?.fatal) return <OrvellShareErrorScreen info={error} onBack={onClose} />;
  if (error) {
    return (
      <div role="alert" className="m-auto flex min-h-90 max-w-100 flex-col items-center justify-center p-8 text-center">
        <CloudOff aria-hidden className="mb-3 size-7 text-tertiary" strokeWidth={1.5} />
        <h2 className="text-title font-semibold">{t("site.detailFailed")}</h2>
        <p className="mt-1 text-small text-balance text-secondary select-text">{error.message}</p>
        <Button variant="outline" className="mt-5" onClick={retry}>
          {t("common:retry")}
        </Button>
      </div>
    );
  }
  if (!detail) return <SiteTemplateDetailSkeleton cover={fallbackTemplate?.cover_url ?? ""} />;
  const author = detail.author.replace(/^@/, "") || (detail.source_type === "official" ? "Morvane" : "—");
  const figures = [
    [t("site.developer"), author],
    [t("site.version"), `v${detail.version}`],
    [t("site.clones"), new Intl.NumberFormat(uiLocale(), { notation: "compact" }).format(detail.install_count)],
  ];
  return (
    <div className="flex min-h-0 flex-1">
      <TemplateCover
        address={detail.cover_url}
        alt={t("site.previewAlt", { name: detail.display_name })}
        className="aspect-[365/205] flex-1 max-[720px]:hidden"
      />
      <section
        aria-label={t("site.details")}
        className="flex w-90 shrink-0 flex-col gap-5 overflow-y-auto p-6 pt-14 max-[720px]:w-full"
      >
        <h2 dir="auto" className="text-left text-page font-semibold wrap-anywhere">
          {detail.display_name}
        </h2>
        <p dir="auto" className="text-left text-small whitespace-pre-wrap wrap-anywhere text-secondary">
          {detail.description.trim() || detail.tagline}
        </p>
        <dl className="grid grid-cols-3 divide-x divide-line border-y border-line py-3">
          {figures.map(([label, value]) => (
            <div key={label} className="flex min-w-0 flex-col-reverse px-3 first:pl-0">
              <dt className="text-caption text-tertiary">{label}</dt>
              <dd title={value} className="truncate text-small font-medium tabular-nums">
                {value}
              </dd>
            </div>
          ))}
        </dl>
        <Button className="mt-auto w-full shrink-0" onClick={showSiteRemixComingSoon}>
          {t("site.remix")}
        </Button>
      </section>
    </div>
  );
}

const SiteTemplateDetailSkeleton = ({ cover }: { cover: string }) => (
  <div className="flex min-h-0 flex-1">
    <TemplateCover address={cover} className="aspect-[365/205] flex-1 max-[720px]:hidden" />
    <div className="flex w-90 shrink-0 flex-col gap-5 p-6 pt-14 max-[720px]:w-full">
      <Skeleton className="h-7 w-3/4" />
      <SkeletonText lines={3} />
      <div className="flex gap-4">
        {[0, 1, 2].map((at) => (
          <Skeleton key={at} className="h-9 flex-1" />
        ))}
      </div>
    </div>
  </div>
);

type StoreDetailModalProps = AgentTemplateDetailProps & { open: boolean };

export function StoreDetailModal({ open, ...detail }: StoreDetailModalProps) {
  const { t } = useTranslation("community");
  return (
    <Modal
      open={open}
      onClose={detail.onClose}
      ariaLabel={detail.fallbackTemplate?.display_name || t("site.details")}
      appearance="legacy"
      width="max-w-none"
      overlayClassName="p-5"
      className="max-h-full w-[min(1080px,100%)] rounded-[24px]"
      bodyClassName="flex flex-col overflow-hidden"
    >
      <AgentTemplateDetail {...detail} />
    </Modal>
  );
}
