import { ChevronDown, Clock, TriangleAlert } from "lucide-react";
import { type ReactNode, useRef, useState } from "react";
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogTitle,
} from "#src/components/ui/alert-dialog.tsx";
import { AgreeButton } from "#src/components/ui/agreeing/agree-button.tsx";
import { ReadContext, useCutPart, useReading, useToBeRead } from "#src/components/ui/agreeing/to-be-read.ts";
import { Button } from "#src/components/ui/button.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { ForeignText } from "#src/components/ui/foreign-text.tsx";
import { notify } from "#src/components/ui/notify.tsx";
import { t as translate, uiLocale, useTranslation } from "#src/i18n/apps.ts";
import {
  type AppPlatformPending,
  classifyAppPlatformError,
  decideAppPlatformPending,
  listPlatformActionParams,
  type PlatformActionParam,
  type PlatformDecision,
} from "#src/services/apps/platform-actions.ts";
import { changeFailureText, type LocalServerClient } from "#src/services/local-server/index.ts";
import { findLiveApp, useNasAppCatalog } from "#src/stores/device-apps/index.ts";
import { AppIcon } from "../app-icon.tsx";
import { paramLabel, shortValue, valueText } from "./param-text.ts";

type AppPlatformActionDialogProps = {
  client: LocalServerClient;
  pending: AppPlatformPending;
  /** Empty when it isn't known. */
  appDisplayName: string;
  remaining: number;
  onDone: () => void;
  onLater: () => void;
};

/** An app wants to do something in the owner's name. Nothing happens before an answer, and silence allows nothing. */
export function AppPlatformActionDialog(props: AppPlatformActionDialogProps) {
  const { id, kind, app, action, params, summary, irreversible, via } = props.pending;
  // What the device asks under the same name may have changed since it was read.
  return <Question key={JSON.stringify([id, kind, app, action, params, summary, irreversible, via])} {...props} />;
}

function Question({ client, pending, appDisplayName, remaining, onDone, onLater }: AppPlatformActionDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const { apps } = useNasAppCatalog(client.deviceSn);
  const content = useRef<HTMLDivElement>(null);
  const [busy, setBusy] = useState<PlatformDecision>();
  const [isAlwaysRefused, setAlwaysRefused] = useState(false);
  const [isWhole, setWhole] = useState(false);
  const { isRead, tellRead } = useReading();
  const [wasRead, setWasRead] = useState(false);
  const isUnread = !isRead && !wasRead;
  const toggle = () => {
    setWasRead(wasRead || (isWhole && isRead));
    setWhole(!isWhole);
  };
  const { kind, irreversible, via, summary, expiresAt } = pending;
  const canBeAlways = kind === "grant" && !irreversible && via !== "lan_guest" && !isAlwaysRefused;
  const name = appDisplayName || pending.app;
  const icon = findLiveApp(apps, pending.app);

  const decide = async (decision: PlatformDecision) => {
    if (busy || (decision === "always" && !canBeAlways)) return;
    setBusy(decision);
    try {
      await decideAppPlatformPending(client, pending.id, decision);
      onDone();
    } catch (error) {
      const failure = classifyAppPlatformError(error, "write");
      if (failure === "alwaysNotAllowed") {
        notify.info(translate("apps:platformActions.alwaysNotAllowed"));
        setAlwaysRefused(true);
      } else if (failure === "gone") {
        notify.info(translate("apps:platformActions.decideGone"));
        onDone();
      } else if (failure === "forbidden") {
        notify.error(translate("apps:platformActions.decideForbidden"));
        onDone();
      } else notify.error(changeFailureText(error, translate("apps:platformActions.decideFailed")));
    } finally {
      setBusy(undefined);
    }
  };
  const later = () => {
    if (!busy) onLater();
  };

  const params = listPlatformActionParams(pending.params);
  const Param = isWhole ? WholeParam : ShortParam;
  const until = Number.isNaN(Date.parse(expiresAt))
    ? undefined
    : new Date(expiresAt).toLocaleTimeString(uiLocale(), { hour: "2-digit", minute: "2-digit" });
  return (
    <AlertDialog open onOpenChange={(open) => !open && later()}>
      <AlertDialogContent
        ref={content}
        tabIndex={-1}
        aria-busy={busy !== undefined}
        data-testid="platform-action"
        className="max-w-150 gap-0 overflow-hidden"
        onOpenAutoFocus={(event) => {
          // Enter on the first button would allow or refuse by accident.
          event.preventDefault();
          content.current?.focus();
        }}
      >
        <header className="flex items-center gap-3.5">
          {icon && <AppIcon app={icon} className="size-11 text-[1.375rem]" />}
          <div className="min-w-0">
            <AlertDialogTitle>{t("apps:platformActions.title", { name })}</AlertDialogTitle>
            <AlertDialogDescription>
              {t(via === "lan_guest" ? "apps:platformActions.guest" : "apps:platformActions.note")}
            </AlertDialogDescription>
          </div>
        </header>
        <ReadContext value={tellRead}>
          <Wish>
            <div className="pb-1.5 font-medium wrap-anywhere text-primary">
              <ForeignText>{pending.action}</ForeignText>
            </div>
            <dl>
              {params.map((param, at) => (
                <Param key={`${param.source}:${param.key}:${at}`} param={param} />
              ))}
            </dl>
            {params.length > 0 && (
              <button
                type="button"
                aria-expanded={isWhole}
                className="-ml-0.5 flex h-7 cursor-pointer items-center gap-1.5 font-sans text-caption font-medium text-secondary hover:text-primary"
                onClick={toggle}
              >
                <ChevronDown aria-hidden className={cn("size-3.5 transition-transform", isWhole && "rotate-180")} />
                {t(isWhole ? "apps:platformActions.less" : "apps:platformActions.whole")}
              </button>
            )}
          </Wish>
        </ReadContext>
        {summary.trim() && (
          <p className="mt-3.5 max-h-24 shrink-0 overflow-y-auto text-small wrap-anywhere text-primary">
            {t("apps:platformActions.says")} “<ForeignText>{summary.trim()}</ForeignText>”
          </p>
        )}
        {irreversible && (
          <p className="mt-2 flex shrink-0 items-center gap-2 text-footnote text-warning">
            <TriangleAlert aria-hidden className="size-4" strokeWidth={1.75} />
            {t("apps:platformActions.irreversible")}
          </p>
        )}
        <p className="mt-2 flex shrink-0 items-center gap-2 text-footnote text-tertiary tabular-nums">
          <Clock aria-hidden className="size-4 text-rest" strokeWidth={1.75} />
          <span>
            {until !== undefined && t("apps:platformActions.until", { time: until })}{" "}
            {remaining > 0 && t("apps:platformActions.more", { count: remaining })}
          </span>
        </p>
        {isUnread && (
          <p role="status" className="mt-2 shrink-0 text-footnote text-secondary">
            {t("apps:platformActions.unread")}
          </p>
        )}
        <footer className="mt-5 flex shrink-0 flex-wrap items-center justify-end gap-2">
          <Button variant="ghost" size="dialog" className="mr-auto -ml-3 min-w-0 text-secondary" onClick={later}>
            {t("apps:platformActions.later")}
          </Button>
          <AgreeButton
            question={pending.id}
            variant="outline"
            size="dialog"
            busy={busy === "deny"}
            onClick={() => void decide("deny")}
          >
            {t("apps:platformActions.deny")}
          </AgreeButton>
          {canBeAlways && (
            <AgreeButton
              question={pending.id}
              variant="outline"
              size="dialog"
              busy={busy === "always"}
              disabled={isUnread}
              onClick={() => void decide("always")}
            >
              {t("apps:platformActions.always")}
            </AgreeButton>
          )}
          <AgreeButton
            question={pending.id}
            size="dialog"
            busy={busy === "allow_once"}
            disabled={isUnread}
            onClick={() => void decide("allow_once")}
          >
            {t("apps:platformActions.once")}
          </AgreeButton>
        </footer>
      </AlertDialogContent>
    </AlertDialog>
  );
}

/** All that the app has given. */
function Wish({ children }: { children: ReactNode }) {
  const view = useRef<HTMLDivElement>(null);
  useToBeRead(view);
  return (
    <div
      ref={view}
      className="mt-4.5 min-h-0 overflow-y-auto rounded-control bg-code px-3.5 pt-2.5 pb-1.5 font-mono text-[0.75rem]/5"
    >
      {children}
    </div>
  );
}

type ParamProps = { param: PlatformActionParam };

function ShortParam({ param }: ParamProps) {
  const label = paramLabel(param);
  const { text, isCut } = shortValue(param.value);
  useCutPart(isCut);
  return (
    <div className={cn("grid gap-x-3", label && "grid-cols-[minmax(0,96px)_minmax(0,1fr)]")}>
      {label && (
        <dt className="wrap-anywhere text-tertiary">
          <ForeignText>{label}</ForeignText>
        </dt>
      )}
      <dd className="wrap-anywhere text-primary">
        <ForeignText>{text}</ForeignText>
      </dd>
    </div>
  );
}

function WholeParam({ param }: ParamProps) {
  const label = paramLabel(param);
  const view = useRef<HTMLElement>(null);
  useToBeRead(view);
  return (
    <div className="pb-2">
      {label && (
        <dt className="wrap-anywhere text-tertiary">
          <ForeignText>{label}</ForeignText>:
        </dt>
      )}
      <dd
        ref={view}
        // oxlint-disable-next-line jsx-a11y/no-noninteractive-tabindex -- it scrolls by key
        tabIndex={0}
        className="max-h-40 overflow-y-auto wrap-anywhere whitespace-pre-wrap text-primary"
      >
        <ForeignText>{valueText(param.value)}</ForeignText>
      </dd>
    </div>
  );
}
