import { LoaderCircle, RefreshCw, TriangleAlert } from "lucide-react";
import { useEffect, useEffectEvent, useState } from "react";
import { isRecord, optional, record, text } from "#shared/readers.ts";
import { sameStanding } from "#shared/same-standing.ts";
import { Button } from "#src/components/ui/button.tsx";
import { Checkbox } from "#src/components/ui/checkbox.tsx";
import { fieldBox, Field, Input } from "#src/components/ui/input.tsx";
import { cn } from "#src/components/ui/class-names.ts";
import { Modal } from "#src/components/ui/modal.tsx";
import { useCloseForm } from "#src/hooks/use-close-form.ts";
import { useIsThere } from "#src/hooks/use-is-there.ts";
import { changedFields, changesLeftIn, useKeptWords } from "#src/hooks/use-kept-words.ts";
import { useTranslation } from "#src/i18n/apps.ts";
import type { DeviceApp } from "#src/services/local-server/domains/apps.ts";
import type {
  AppStoreSubmissionItem,
  AppStoreSubmitError,
  AppStoreSubmitJob,
  AppStoreSubmitPrecheck,
} from "#src/services/local-server/domains/store-submission-records.ts";
import {
  appStoreSubmitRefusal,
  AppStoreCloudTokenMissingError,
} from "#src/services/local-server/domains/store-submissions.ts";
import { type LocalServerClient, LocalServerError, LocalTransportError } from "#src/services/local-server/index.ts";
import { settled } from "#src/services/local-server/settled.ts";
import { followWhileSeen } from "#src/services/page/follow-while-seen.ts";
import { useStandingLocalServerClient } from "#src/stores/connection/index.ts";
import { deviceNow } from "#src/stores/device-apps/device-now.ts";
import { titleOf } from "#src/stores/device-apps/index.ts";
import { pause } from "#src/utils/pause.ts";
import { SessionBoundaryError, sessionKey, standingNow } from "#src/utils/session/index.ts";
import {
  type AppStoreSubmitForm,
  appStoreSubmitRequestBody,
  blockerText,
  errorText,
  fingerprintOf,
  secretsIn,
  validateAppStoreSubmitForm,
} from "./form.ts";
import { appStoreSubmitBadge } from "./status.ts";
import {
  AppStoreStatusView,
  AppStoreSubmitDoneView,
  AppStoreSubmitFailedView,
  AppStoreSubmitProgressView,
  SecretRow,
} from "./views.tsx";

const POLL_MS = 2000;
const keptForm = record({
  displayName: optional(text()),
  description: optional(text()),
  releaseNote: optional(text()),
});

/** What was handed in of each app, until it has arrived: the device goes on when this is closed, and may fail then. */
const handedIn = new Map<string, { form: AppStoreSubmitForm; isTaken: boolean }>();
function handedInBefore(key: string, item: AppStoreSubmissionItem | undefined): AppStoreSubmitForm | undefined {
  const last = handedIn.get(key);
  const badge = appStoreSubmitBadge(item);
  const hasArrived = last?.isTaken && badge !== "submitting" && badge !== "submit_failed";
  return hasArrived ? undefined : last?.form;
}

type RequestError = "offline" | "refused" | "invalid" | "token" | "unknown";
type Phase =
  | { phase: "form" | "submitting" | "status" }
  | { phase: "progress"; job: AppStoreSubmitJob | undefined }
  | { phase: "done"; version: string | undefined }
  | { phase: "failed"; error: AppStoreSubmitError | undefined };

type AppStoreSubmitDialogProps = {
  app: DeviceApp;
  item: AppStoreSubmissionItem | undefined;
  begin: "form" | "progress" | "status";
  onClose: () => void;
  /** The app is to be handed in after all. */
  onForm: () => void;
  /** A submission has begun or ended. */
  onChange: () => void;
};

/** The way to the device broke off, or the connection was renewed before the answer came. */
const isLost = (error: unknown) => error instanceof LocalTransportError || error instanceof SessionBoundaryError;
const reasonOf = (error: unknown) =>
  error instanceof LocalServerError ? (isRecord(error.data) ? error.data["reason"] : error.errorCode) : undefined;

const readPrecheck = async (
  client: LocalServerClient | undefined,
  name: string,
): Promise<AppStoreSubmitPrecheck | undefined> => {
  try {
    return (await client?.checkAppStoreSubmission(name, { withCloud: true })) ?? undefined;
  } catch (error) {
    console.warn("[app-store-submit] check failed:", error);
    return undefined;
  }
};

/** Hands an app of the device in to the store. The device does the work, and goes on with it when this is closed. */
export function AppStoreSubmitDialog({ app, item, begin, onClose, onForm, onChange }: AppStoreSubmitDialogProps) {
  const { t } = useTranslation(["common", "apps"]);
  const [now, setPhase] = useState<Phase>(() =>
    begin === "progress" ? { phase: "progress", job: item?.job } : { phase: begin },
  );
  const [{ checking, check }, setChecked] = useState<{
    checking: "running" | "failed" | "done";
    check?: AppStoreSubmitPrecheck | undefined;
  }>({ checking: "running" });
  const [start] = useState<AppStoreSubmitForm>({
    displayName: titleOf(app),
    description: app.description,
    releaseNote: "",
  });
  // Who only looks how it went leaves alone what waits for the form.
  const name = `${begin === "form" ? "submission" : begin} of ${app.name}`;
  // The app is on this device. Another one may have one of the same name.
  const standing = useStandingLocalServerClient();
  const [client] = useState(standing);
  const [device] = useState(() => deviceNow(client));
  const [key] = useState(() => `${sessionKey()} ${client?.deviceSn} ${app.name}`);
  const [form, setForm] = useState(() => {
    const left = changesLeftIn(name, keptForm, start, ["description", "releaseNote"]);
    return left ? { ...start, ...left } : (handedInBefore(key, item) ?? start);
  });
  const [confirmed, setConfirmed] = useState("");
  const [isTried, setTried] = useState(false);
  const [requestError, setRequestError] = useState<RequestError>();
  const [account] = useState(() => standingNow());
  const isOpen = useIsThere();
  const isHere = () => isOpen() && !account.isOver();

  const look = () =>
    readPrecheck(device(), app.name).then((found) => {
      if (isHere()) setChecked({ checking: found ? "done" : "failed", check: found });
      return found;
    });
  const lookAgain = () => {
    setChecked({ checking: "running", check });
    void look();
  };
  const onOpen = useEffectEvent(() => begin === "form" && void look());
  useEffect(() => void onOpen(), []);

  const secrets = check ? secretsIn(check) : [];
  const fingerprint = fingerprintOf(secrets);
  const errors = validateAppStoreSubmitForm(form, {
    needsConfirmation: secrets.length > 0,
    isConfirmed: confirmed === fingerprint,
  });
  const shownErrors = isTried ? errors : {};

  const submit = async () => {
    setTried(true);
    setRequestError(undefined);
    if (!check?.can_submit || checking !== "done" || Object.keys(errors).length) return;
    const client = device();
    if (!client) return setRequestError("offline");
    setPhase({ phase: "submitting" });
    handedIn.set(key, { form, isTaken: false });
    try {
      const known = await client.getAppStoreSubmission(app.name).catch((error: unknown) => {
        // Without it the end of an earlier one could be taken for the end of this.
        if (isLost(error)) throw error;
        return undefined;
      });
      const earlier = known?.job?.id;
      const job = await settled(
        () => client.submitAppToStore(app.name, appStoreSubmitRequestBody(form, check.intent)),
        // The store may review it already, so nobody hears that it wasn't handed in before the device has said so.
        async () => {
          for (; isHere(); await pause(POLL_MS)) {
            try {
              const job = (await device()?.getAppStoreSubmission(app.name))?.job;
              return job?.id === earlier ? undefined : job;
            } catch (error) {
              if (!isLost(error)) throw error;
            }
          }
          return undefined;
        },
      );
      handedIn.set(key, { form, isTaken: true });
      if (!account.isOver()) onChange();
      if (!isHere()) return;
      setPhase({ phase: "progress", job });
    } catch (error) {
      if (!isHere()) return;
      const refusal = appStoreSubmitRefusal(error);
      if (refusal) {
        setChecked({
          checking,
          check: refusal.app ? refusal : { ...check, can_submit: false, blockers: refusal.blockers },
        });
        setPhase({ phase: "form" });
        return setRequestError("refused");
      }
      // It is on its way already.
      if (reasonOf(error) === "operation_conflict") return setPhase({ phase: "progress", job: undefined });
      console.warn("[app-store-submit] submit failed:", error);
      setPhase({ phase: "form" });
      setRequestError(
        reasonOf(error) === "invalid_request"
          ? "invalid"
          : error instanceof AppStoreCloudTokenMissingError
            ? "token"
            : isLost(error)
              ? "offline"
              : "unknown",
      );
    }
  };

  const started = now.phase === "progress" ? now.job?.id : undefined;
  const poll = useEffectEvent(async (): Promise<boolean> => {
    try {
      const read = await device()?.getAppStoreSubmission(app.name);
      if (!isHere() || now.phase !== "progress") return false;
      if (!read) return true;
      const { job, status, version, last_error: error } = read;
      // The end of an earlier one says nothing of this.
      if (job && started && job.id !== started) return true;
      if (job && job.stage !== "done" && job.stage !== "failed") {
        setPhase({ phase: "progress", job });
        return true;
      }
      const isDone = job ? job.stage === "done" : status === "reviewing" || status === "published";
      if (isDone) handedIn.delete(key);
      setPhase(
        isDone
          ? { phase: "done", version: job?.version || version || undefined }
          : { phase: "failed", error: job?.error ?? error },
      );
      onChange();
      return false;
    } catch (error) {
      if (!isHere()) return false;
      console.warn("[app-store-submit] progress poll failed:", error);
      return true;
    }
  });
  const isFollowing = now.phase === "progress";
  useEffect(() => {
    if (!isFollowing) return undefined;
    return followWhileSeen(async () => ((await poll()) ? POLL_MS : undefined));
  }, [isFollowing]);

  // What has failed goes back to the form, and on from there.
  const isWriting = now.phase === "form" || now.phase === "failed";
  const hasWords = () => isWriting && !sameStanding(form, start);
  useKeptWords(name, () => (hasWords() ? changedFields(form, start) : undefined));
  const toForm = () => {
    if (begin !== "form") {
      // What is written from now on is looked for where an app is handed in, so it is written there.
      if (hasWords()) handedIn.set(key, { form, isTaken: false });
      // The form would hand in the app of this name from the device that is there now.
      if (client && !device()) return onClose();
      return onForm();
    }
    setPhase({ phase: "form" });
    lookAgain();
  };
  const leave = useCloseForm(hasWords, () => {
    if (isWriting) handedIn.delete(key);
    onClose();
  });
  const close = (label = t("close")) => (
    <Button variant="outline" size="dialog" onClick={leave}>
      {label}
    </Button>
  );
  const isSubmitting = now.phase === "submitting";
  const isChecking = checking === "running";
  const label = isSubmitting ? "form.submitting" : isChecking ? "check.checking" : "form.submit";
  let footer = close(t("apps:storeSubmit.ok"));
  if (now.phase === "progress") footer = close();
  else if (now.phase === "failed" || (now.phase === "status" && item?.status === "rejected"))
    footer = (
      <>
        {close()}
        <Button size="dialog" onClick={toForm}>
          {t(now.phase === "failed" ? "apps:storeSubmit.failed.back" : "apps:storeSubmit.menu.resubmit")}
        </Button>
      </>
    );
  else if (now.phase === "form" || isSubmitting)
    footer = (
      <>
        {close(t("cancel"))}
        <Button
          size="dialog"
          disabled={isSubmitting || isChecking || checking === "failed" || !check?.can_submit}
          onClick={() => void submit()}
        >
          {(isSubmitting || isChecking) && <LoaderCircle aria-hidden className="size-4 motion-turn" />}
          {t(`apps:storeSubmit.${label}`)}
        </Button>
      </>
    );

  return (
    <Modal
      open
      onClose={leave}
      title={t("apps:storeSubmit.title", { name: titleOf(app) })}
      bodyClassName="pt-3"
      width="max-w-130"
      footer={footer}
    >
      {now.phase === "progress" && <AppStoreSubmitProgressView job={now.job} />}
      {now.phase === "done" && <AppStoreSubmitDoneView version={now.version} />}
      {now.phase === "failed" && <AppStoreSubmitFailedView error={now.error} />}
      {now.phase === "status" && item && <AppStoreStatusView item={item} />}
      {(now.phase === "form" || isSubmitting) && (
        <div className="grid gap-4">
          {(checking === "failed" || Boolean(check?.blockers.length)) && (
            <Blockers check={check} hasFailed={checking === "failed"} isChecking={isChecking} onRecheck={lookAgain} />
          )}
          <Field
            label={t("apps:storeSubmit.form.nameLabel")}
            error={shownErrors.displayName && errorText("displayName", shownErrors.displayName)}
          >
            {(control) => (
              <Input
                {...control}
                value={form.displayName}
                onChange={({ target }) => setForm({ ...form, displayName: target.value })}
              />
            )}
          </Field>
          <Field
            label={t("apps:storeSubmit.form.descriptionLabel")}
            error={shownErrors.description && errorText("description", shownErrors.description)}
          >
            {(control) => (
              <textarea
                {...control}
                rows={3}
                className={cn(fieldBox, "h-auto py-2")}
                value={form.description}
                onChange={({ target }) => setForm({ ...form, description: target.value })}
              />
            )}
          </Field>
          <Field
            label={t("apps:storeSubmit.form.noteLabel")}
            error={shownErrors.releaseNote && errorText("releaseNote", shownErrors.releaseNote)}
          >
            {(control) => (
              <textarea
                {...control}
                rows={2}
                className={cn(fieldBox, "h-auto py-2")}
                value={form.releaseNote}
                onChange={({ target }) => setForm({ ...form, releaseNote: target.value })}
              />
            )}
          </Field>
          {secrets.length > 0 && (
            <div className="rounded-card bg-warning-soft px-3.5 py-3 text-footnote">
              <p className="flex items-center gap-2 font-medium text-warning">
                <TriangleAlert aria-hidden className="size-4" strokeWidth={1.75} />
                {t("apps:storeSubmit.secrets.title")}
              </p>
              <ul className="mt-1.5 grid gap-1">
                {secrets.map((finding, at) => (
                  <SecretRow key={at} finding={finding} />
                ))}
              </ul>
              <label className="mt-2.5 flex cursor-pointer items-center gap-2 text-primary">
                <Checkbox
                  checked={confirmed === fingerprint}
                  onCheckedChange={(isChecked) => setConfirmed(isChecked === true ? fingerprint : "")}
                />
                {t("apps:storeSubmit.secrets.confirm")}
              </label>
              {shownErrors.secrets && (
                <p role="alert" className="mt-1 text-error">
                  {t("apps:storeSubmit.secrets.unconfirmed")}
                </p>
              )}
            </div>
          )}
          {requestError && (
            <p role="alert" className="text-error">
              {t(`apps:storeSubmit.requestError.${requestError}`)}
            </p>
          )}
        </div>
      )}
    </Modal>
  );
}

type BlockersProps = {
  check: AppStoreSubmitPrecheck | undefined;
  hasFailed: boolean;
  isChecking: boolean;
  onRecheck: () => void;
};

/** What stands in the way, in words of ours. */
function Blockers({ check, hasFailed, isChecking, onRecheck }: BlockersProps) {
  const { t } = useTranslation(["common", "apps"]);
  return (
    <div
      role="status"
      className="flex items-start gap-3 rounded-card bg-error-soft px-3.5 py-3 text-footnote text-error"
    >
      <ul className="grid min-w-0 flex-1 gap-1">
        {hasFailed && <li>{t("apps:storeSubmit.check.failed")}</li>}
        {check?.blockers.map(({ code }, at) => (
          <li key={at}>{blockerText(code)}</li>
        ))}
      </ul>
      <Button variant="outline" size="sm" disabled={isChecking} onClick={onRecheck}>
        <RefreshCw aria-hidden className={cn("size-3.5", isChecking && "motion-turn")} />
        {t("apps:storeSubmit.check.again")}
      </Button>
    </div>
  );
}
