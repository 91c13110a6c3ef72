import { Film, ImagePlus, X } from "lucide-react";
import { type ClipboardEvent, type FormEvent, useEffect, useRef, useState } from "react";
import { useStore } from "zustand";
import { Button } from "#src/components/ui/button.tsx";
import { Field, Input, TextArea } from "#src/components/ui/input.tsx";
import { InfoPanel } from "#src/components/ui/settings/rows.tsx";
import { Progress } from "#src/components/ui/progress.tsx";
import { LongText } from "#src/components/workspace/chat-content/long-text.tsx";
import { useLoaded } from "#src/hooks/use-loaded.ts";
import { useTranslation } from "#src/i18n/profile.ts";
import { ACCEPTED_FILES } from "#src/services/feedback/attachments.ts";
import { rememberFeedbackContact, resolveFeedbackContact } from "#src/services/feedback/contact.ts";
import { forgetFeedbackDraft, keepFeedbackDraft, readFeedbackDraft } from "#src/services/feedback/draft.ts";
import { collectDeviceFingerprint, type DeviceFingerprint } from "#src/services/feedback/environment.ts";
import { classifySubmitError, getSubmitErrorDetail } from "#src/services/feedback/submit.ts";
import { AttachmentUploadError } from "#src/services/feedback/upload.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { type PreparedLog, prepareClientLogUpload, triggerCombinedLogUpload } from "#src/stores/client-log/runtime.ts";
import { useConnectionStore, useLocalServerClient } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { areWords } from "#src/utils/are-words.ts";
import { getRegion, tokenStorage } from "#src/utils/session/index.ts";
import { Along } from "./along.tsx";
import { ReportSender, type ReportFile } from "./report.ts";

export type FormState = { dirty: boolean; submitting: boolean; canSubmit: boolean };

type FeedbackFormProps = {
  /** By which a button outside names the form. */
  id: string;
  onState: (state: FormState) => void;
  onSent: () => void;
};

/** As their makers write them. A browser names its system by itself. */
const systemNames: Readonly<Record<string, string>> = { macos: "macOS", windows: "Windows", linux: "Linux", web: "" };

const asLongText = (value: unknown) => <LongText text={JSON.stringify(value, null, 2)} />;

/** The device that the user works with, or the only one that there is. */
function deviceContext() {
  const { result, targetSn, phase } = useConnectionStore.getState();
  const { devices } = useRelayStore.getState();
  const sn = result?.deviceSn ?? targetSn ?? (devices.length === 1 ? devices[0]?.device_sn : undefined);
  return {
    ...(sn && { nas_sn: sn }),
    ...(phase === "connected" && result && { connection_path: result.mode }),
    last_connect_state: phase,
  };
}

/** Tells support something. All that goes along stands below the text, and each part can be taken out. */
export function FeedbackForm({ id, onState, onSent }: FeedbackFormProps) {
  const { t } = useTranslation(["profile", "common"]);
  const account = useAuthStore(({ userInfo }) => userInfo);
  const client = useLocalServerClient();
  const [sender] = useState(() => new ReportSender());
  const { files, refused, isReading, step } = useStore(sender.store);
  const [description, setDescription] = useState(readFeedbackDraft);
  const [isNamed, setNamed] = useState(true);
  const [contact, setContact] = useState(() => resolveFeedbackContact(account, getRegion()));
  const [hasDevice, setHasDevice] = useState(true);
  const [hasLog, setHasLog] = useState(false);
  const [log, setLog] = useState<PreparedLog>();
  const [error, setError] = useState("");
  /** What the device has packed for this report; it isn't packed again for another try. */
  const bundle = useRef<string>(undefined);
  const picker = useRef<HTMLInputElement>(null);
  const { value: fingerprint } = useLoaded("feedback environment", () => collectDeviceFingerprint(deviceContext()));

  const submitting = step === "uploading" || step === "sending";
  const dirty = step !== "sent" && (description.trim() !== "" || files.length > 0);
  const canSubmit = description.trim() !== "" && !submitting && !isReading;
  useEffect(() => onState({ dirty, submitting, canSubmit }), [onState, dirty, submitting, canSubmit]);
  useEffect(() => () => sender.cancel(), [sender]);
  useEffect(() => keepFeedbackDraft(description), [description]);
  // Whoever closes the form is done with it. A session that ends takes it away, too, and then the words wait.
  useEffect(
    () => () => {
      if (tokenStorage.hasSession() && !useAuthStore.getState().sessionExpired) forgetFeedbackDraft();
    },
    [],
  );

  const takeLog = async (isWanted: boolean) => {
    setHasLog(isWanted);
    bundle.current = undefined;
    // What is shown is what goes.
    setLog(isWanted && client ? await prepareClientLogUpload(client) : undefined);
  };
  const name = account?.nickname || account?.name || account?.preferred_username || "";
  const order = async () => {
    if (hasLog && client) bundle.current ??= (await triggerCombinedLogUpload(client, log)).bundleId;
    return {
      description,
      anonymous: !isNamed,
      contact,
      userName: name,
      source: "help",
      device: {
        ...(hasDevice && (fingerprint ?? (await collectDeviceFingerprint(deviceContext())))),
        context: { region: getRegion(), diagnostic_bundle_id: (hasLog && bundle.current) || null },
      },
    };
  };
  const reasonOf = (failure: unknown): string => {
    if (failure instanceof AttachmentUploadError)
      return failure.reason === "aborted" ? "" : t(`help.form.upload.${failure.reason}`);
    const detail = getSubmitErrorDetail(failure);
    return t(`help.form.failed.${classifySubmitError(failure)}`) + (detail && ` (${detail})`);
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!canSubmit) return;
    setError("");
    try {
      await sender.send(order);
      if (isNamed) rememberFeedbackContact(contact, account, getRegion());
      onSent();
    } catch (failure) {
      console.warn("[feedback] a report couldn't be sent:", failure);
      setError(reasonOf(failure));
    }
  };
  const paste = (event: ClipboardEvent) => {
    const pasted = [...event.clipboardData.files];
    if (!pasted.length || submitting || areWords(event.clipboardData)) return;
    event.preventDefault();
    void sender.add(pasted);
  };
  return (
    <form id={id} className="grid gap-5" onSubmit={(event) => void submit(event)} onPaste={paste}>
      <Field label={t("help.form.description")}>
        {(control) => (
          <TextArea
            {...control}
            dir="auto"
            rows={5}
            maxLength={10_000}
            readOnly={submitting}
            className="max-h-60 min-h-30 py-2.5"
            value={description}
            onChange={({ target }) => setDescription(target.value)}
          />
        )}
      </Field>
      <div className="grid gap-2">
        <div className="flex flex-wrap gap-2">
          {files.map((file) => (
            <FileTile key={file.id} file={file} disabled={submitting} onRemove={() => sender.remove(file.id)} />
          ))}
          <button
            type="button"
            disabled={submitting}
            className="grid size-16 cursor-pointer place-items-center rounded-control border border-dashed border-line-strong text-rest hover:bg-fill disabled:cursor-default disabled:opacity-50"
            aria-label={t("help.form.addFiles")}
            title={t("help.form.addFiles")}
            onClick={() => picker.current?.click()}
          >
            <ImagePlus aria-hidden className="size-5" strokeWidth={1.75} />
          </button>
          <input
            ref={picker}
            type="file"
            multiple
            hidden
            accept={ACCEPTED_FILES}
            data-testid="feedback-files"
            onChange={({ target }) => {
              void sender.add([...(target.files ?? [])]);
              target.value = "";
            }}
          />
        </div>
        <p className="text-caption text-tertiary">{t("help.form.filesNote")}</p>
        {refused.map(({ name: file, code }, at) => (
          <p key={at} role="alert" className="text-footnote wrap-anywhere text-error">
            <bdi>{file}</bdi>: {t(`help.form.refused.${code}`)}
          </p>
        ))}
      </div>
      <fieldset disabled={submitting} className="min-w-0 in-[[role=dialog]]:px-4">
        <InfoPanel title={t("help.form.along")}>
          <Along
            title={t("help.form.you")}
            summary={isNamed ? name : t("help.form.anonymous")}
            on={isNamed}
            onChange={setNamed}
          >
            <Input
              compact
              className="mt-2"
              aria-label={t("help.form.contact")}
              placeholder={t("help.form.contact")}
              maxLength={200}
              value={contact}
              onChange={({ target }) => setContact(target.value)}
            />
          </Along>
          <Along
            title={t("help.form.computer")}
            summary={
              fingerprint
                ? t("help.form.computerNote", { ...fingerprint.phone, os: systemNames[fingerprint.phone.os] })
                : t("common:loading")
            }
            on={hasDevice}
            onChange={setHasDevice}
            details={fingerprint && (() => linesOf(fingerprint))}
          />
          <Along
            title={t("help.form.log")}
            summary={t(client ? "help.form.logNote" : "help.form.logAway")}
            on={hasLog && client !== undefined}
            disabled={!client}
            onChange={(isWanted) => void takeLog(isWanted)}
            details={log && (() => (log.missing ? t("help.form.logMissing") : asLongText(log.snapshot)))}
          />
        </InfoPanel>
      </fieldset>
      {submitting && (
        <div role="status" className="flex items-center gap-3 text-footnote text-secondary">
          {step === "uploading" && files.length > 0 && (
            <Progress
              ariaLabel={t("help.form.uploading")}
              value={files.reduce((sum, { progress = 0 }) => sum + progress, 0) / files.length}
            />
          )}
          {t(step === "uploading" ? "help.form.uploading" : "help.form.sending")}
          <Button variant="link" size="auto" className="text-footnote" onClick={() => sender.cancel()}>
            {t("common:cancel")}
          </Button>
        </div>
      )}
      {error && (
        <p role="alert" className="text-footnote wrap-anywhere text-error">
          {error}
        </p>
      )}
    </form>
  );
}

const linesOf = ({ phone, nas }: DeviceFingerprint) =>
  Object.entries({ ...phone, ...nas })
    .map(([name, value]) => `${name}: ${value}`)
    .join("\n");

type FileTileProps = { file: ReportFile; disabled: boolean; onRemove: () => void };

function FileTile({ file: { file, kind }, disabled, onRemove }: FileTileProps) {
  const { t } = useTranslation("common");
  const [address, setAddress] = useState<string>();
  useEffect(() => {
    if (kind !== "image") return undefined;
    const made = URL.createObjectURL(file);
    const frame = requestAnimationFrame(() => setAddress(made));
    return () => {
      cancelAnimationFrame(frame);
      URL.revokeObjectURL(made);
    };
  }, [file, kind]);
  return (
    <div
      title={file.name}
      className="relative size-16 overflow-hidden rounded-control border border-line-strong bg-fill"
    >
      {address ? (
        <img src={address} alt={file.name} className="size-full object-cover" />
      ) : (
        <span className="grid size-full place-items-center text-rest">
          <Film aria-hidden className="size-5" strokeWidth={1.75} />
        </span>
      )}
      <button
        type="button"
        disabled={disabled}
        aria-label={t("actionOn", { action: t("remove"), name: file.name })}
        className="absolute top-0.5 right-0.5 grid size-5 cursor-pointer place-items-center rounded-full bg-elevated text-primary shadow-control disabled:hidden"
        onClick={onRemove}
      >
        <X aria-hidden className="size-3" />
      </button>
    </div>
  );
}
